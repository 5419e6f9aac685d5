#include "kit/pyramid.h"

#include "kit/support.h"

using namespace kit_test;

namespace {

struct Arrangement {
  int32_t luma_levels, chroma_levels, border;
  bool share;
};

Result Collapse(BK_Pyramid* pyramid) {
  for (int32_t i = 0; i < pyramid->plane_count; ++i)
    if (const Result result = BK_PyrCollapsePlane(nullptr, &pyramid->planes[i]); result != 0) return result;
  return 0;
}

// Taken apart and put together again, the picture is the same, but for the last row where no border stands around it.
VECTOR_TEST(KitPyramid, ReturnsThePicture) {
  for (const uint32_t format : kAllFormats) {
    if (format == kKitRgb565) continue;
    for (const Arrangement& a : {Arrangement{4, 3, 8, true}, {5, 4, 16, true}, {3, 2, 8, false}, {1, 1, 0, true}}) {
      const auto width = static_cast<int32_t>(8 * Pick(1, 30)), height = static_cast<int32_t>(2 * Pick(2, 60));
      Picture picture(format, width, height), before = picture;
      // Differences beyond a signed byte would be cut.
      picture.Fill([](int64_t x, int64_t y) { return static_cast<uint32_t>((60 + (x * 7 + y * 3) % 90) * 0x010101); });
      before = picture;
      BK_Pyramid pyramid;
      const kit::Border border = {a.border, a.border, a.border, a.border};
      const int64_t blocks = platform::LiveHeapBlocks();
      ASSERT_EQ(BK_PyrCreate(nullptr, &pyramid, format, width, height, nullptr, &border, nullptr, a.luma_levels,
                             a.chroma_levels, a.share),
                0);
      ASSERT_EQ(BK_PyrTransferImage(&pyramid, picture.get(), 1), 0);
      ASSERT_EQ(BK_PyrBuild(nullptr, &pyramid), 0);
      picture.Fill([](int64_t, int64_t) { return 0; });
      ASSERT_EQ(Collapse(&pyramid), 0);
      ASSERT_EQ(BK_PyrTransferImage(&pyramid, picture.get(), 0), 0);
      picture.Expect(before, "pyramid");
      BK_PyrDestroy(nullptr, &pyramid);
      EXPECT_EQ(platform::LiveHeapBlocks(), blocks);
    }
  }
}

struct PyramidBytes {
  PyramidBytes(Bytes& bytes, int32_t levels, int32_t border) {
    const kit::Border around = {border, border, border, border};
    EXPECT_EQ(BK_PyrCreate(nullptr, &pyramid, kKitGrey, static_cast<int32_t>(bytes.width()),
                           static_cast<int32_t>(bytes.height()), nullptr, &around, nullptr, levels, 0, 1),
              0);
    const BK_Image grey = bytes.Grey();
    EXPECT_EQ(BK_PyrTransferImage(&pyramid, &grey, 1), 0);
  }
  ~PyramidBytes() { BK_PyrDestroy(nullptr, &pyramid); }
  BK_PyrPlane& plane() { return pyramid.planes[0]; }
  BK_Pyramid pyramid = {};
};

TEST(KitPyramid, LevelsHalve) {
  Bytes plane(5, 7);
  PyramidBytes pyramid(plane, 4, 0);
  for (const auto& [level, width, height] : {std::tuple{0, 5, 7}, {1, 3, 4}, {2, 2, 2}, {3, 1, 1}}) {
    const BK_Buffer view = BK_PyrLevelView(&pyramid.plane().base[level]);
    EXPECT_EQ(view.width, width);
    EXPECT_EQ(view.height, height);
  }
}

// Weights 1, 2, 1; the edge mirrors.
TEST(KitPyramid, ReducesBySmoothing) {
  for (int run = 0; run < 60; ++run) {
    Bytes plane(Pick(2, 70), Pick(2, 70));
    PyramidBytes pyramid(plane, 2, run % 2 ? 8 : 0);
    ASSERT_EQ(BK_PyrBuild(nullptr, &pyramid.pyramid), 0);
    const BK_Buffer coarse = BK_PyrLevelView(&pyramid.plane().base[1]);
    const auto at = [&](int64_t x, int64_t y) {
      const auto mirrored = [](int64_t v, int64_t side) { return v < 0 ? 1 : v >= side ? side - 2 : v; };
      return plane.At(mirrored(x, plane.width()), mirrored(y, plane.height()));
    };
    for (int64_t y = 0; y < coarse.height; ++y)
      for (int64_t x = 0; x < coarse.width; ++x) {
        int sum = 8;
        for (int j = -1; j <= 1; ++j)
          for (int i = -1; i <= 1; ++i) sum += (2 - std::abs(i)) * (2 - std::abs(j)) * at(2 * x + i, 2 * y + j);
        ASSERT_EQ(coarse.data[y * coarse.stride + x], sum >> 4) << x << ", " << y;
      }
  }
}

// A change of the smallest level spreads smoothly, also when put together level by level.
TEST(KitPyramid, ChangesSpread) {
  Bytes plane(64, 64);
  plane.Fill([](int64_t, int64_t) { return 100; });
  PyramidBytes pyramid(plane, 4, 8);
  ASSERT_EQ(BK_PyrBuild(nullptr, &pyramid.pyramid), 0);
  const BK_Buffer smallest = BK_PyrLevelView(&pyramid.plane().base[3]);
  smallest.data[4 * smallest.stride + 4] = 180;
  for (int32_t k = 2; k >= 0; --k)
    ASSERT_EQ(BK_PyrExpandAddInto(nullptr, &pyramid.plane().base[k], &pyramid.plane().detail[k],
                                  &pyramid.plane().base[k + 1]),
              0);
  const BK_Image grey = plane.Grey();
  ASSERT_EQ(BK_PyrTransferImage(&pyramid.pyramid, &grey, 0), 0);
  EXPECT_EQ(plane.At(32, 32), 180);
  EXPECT_EQ(plane.At(36, 32), 140);
  EXPECT_EQ(plane.At(44, 32), 100);
  plane.ExpectSurroundings("pyramid");
}

// Colours as luma only: what luma gains, every colour gains.
TEST(KitPyramid, LumaOfColours) {
  for (const uint32_t format : {kKitBgr, kKitRgb, kKitRgb565}) {
    Picture picture(format, 16, 16);
    picture.Fill([](int64_t, int64_t) { return 0x406080; });
    BK_Pyramid pyramid;
    ASSERT_EQ(BK_PyrCreate(nullptr, &pyramid, format, 16, 16, nullptr, nullptr, nullptr, 1, 0, 1), 0);
    ASSERT_EQ(BK_PyrTransferImage(&pyramid, picture.get(), 1), 0);
    const BK_Buffer level = BK_PyrLevelView(&pyramid.planes[0].base[0]);
    level.data[0] = static_cast<uint8_t>(level.data[0] + 16);
    ASSERT_EQ(BK_PyrTransferImage(&pyramid, picture.get(), 0), 0);
    EXPECT_EQ(picture.Pixel(0, 0), 0x507090u) << std::hex << format;
    EXPECT_EQ(picture.Pixel(1, 0), 0x406080u);
    BK_PyrDestroy(nullptr, &pyramid);
  }
}

// A lit spot in the dark stays one, and white that gets lighter stays white.
TEST(KitPyramid, EndsWhereAByteDoes) {
  Bytes plane(64, 48);
  plane.Fill([](int64_t x, int64_t y) { return x == 12 && y == 20 ? 255 : x < 32 ? 0 : x % 4 < 2 ? 235 : 255; });
  PyramidBytes pyramid(plane, 4, 8);
  ASSERT_EQ(BK_PyrBuild(nullptr, &pyramid.pyramid), 0);
  const BK_Buffer smallest = BK_PyrLevelView(&pyramid.plane().base[3]);
  smallest.data[2 * smallest.stride + 6] = 255;
  ASSERT_EQ(Collapse(&pyramid.pyramid), 0);
  const BK_Image grey = plane.Grey();
  ASSERT_EQ(BK_PyrTransferImage(&pyramid.pyramid, &grey, 0), 0);
  EXPECT_GT(plane.At(12, 20), 150);
  for (int64_t x = 36; x < 64; ++x) EXPECT_GE(plane.At(x, 18), 230) << x;
}

// Tiny crops with borders wider than themselves, and memory that fails at any point.
TEST(KitPyramid, TinyAndWithoutMemory) {
  for (int32_t width = 1; width < 9; ++width) {
    Bytes plane(width, 3), before = plane;
    PyramidBytes pyramid(plane, 5, 16);
    ASSERT_EQ(BK_PyrBuild(nullptr, &pyramid.pyramid), 0);
    ASSERT_EQ(Collapse(&pyramid.pyramid), 0);
  }
  const int64_t blocks = platform::LiveHeapBlocks();
  for (int64_t n = 1; n < 40; ++n) {
    BK_Pyramid pyramid;
    platform::FailAllocation(n);
    const Result result = BK_PyrCreate(nullptr, &pyramid, kKitNv21, 64, 48, nullptr, nullptr, nullptr, 4, 3, n % 2);
    EXPECT_EQ(result, platform::FailAllocation(0) > 0 ? 0 : kErrorNoMemory);
    BK_PyrDestroy(nullptr, &pyramid);
    EXPECT_EQ(platform::LiveHeapBlocks(), blocks);
  }
}

}  // namespace
