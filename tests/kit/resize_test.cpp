#include "kit/resize.h"

#include <algorithm>
#include <array>

#include "kit/convert.h"
#include "kit/mk_image.h"
#include "kit/support.h"

using namespace kit_test;

namespace {

struct Pool {
  Pool() { EXPECT_EQ(BK_ThreadsInit(nullptr, &pool), 0); }
  ~Pool() { BK_ThreadsUninit(pool); }
  BK_ThreadPool* pool = nullptr;
};

// Output j of a cell between two neighbours.
int Mix(int a, int b, int64_t factor, int64_t j) {
  if (factor == 6) {
    constexpr int kFirst[] = {256, 213, 170, 128, 85, 42}, kSecond[] = {0, 42, 85, 128, 170, 213};
    return (kFirst[j] * a + kSecond[j] * b + 128) >> 8;
  }
  const int k = static_cast<int>(factor), i = static_cast<int>(j);
  return ((k - i) * a + i * b + k / 2) / k;
}

VECTOR_TEST(KitResize, EnlargesByWholeFactors) {
  const Pool pool;
  for (int run = 0; run < 300; ++run) {
    const int64_t factor = std::array{2, 4, 6, 8}[static_cast<size_t>(Pick(0, 3))];
    const int64_t width = PickSide(40), height = PickSide(40);
    Bytes in(width, height),
        out(width * factor + Pick(0, std::min(factor, width) - 1), height * factor + Pick(0, factor - 1));
    Bytes expected = out;
    const auto across = [&](int64_t x, int64_t y) {
      const int64_t i = x / factor;
      return i + 1 < width ? Mix(in.At(i, y), in.At(i + 1, y), factor, x % factor) : int{in.At(width - 1, y)};
    };
    expected.Fill([&](int64_t x, int64_t y) {
      const int64_t j = y / factor;
      return j + 1 < height ? Mix(across(x, j), across(x, j + 1), factor, y % factor) : across(x, height - 1);
    });
    const BK_Plane from = in.Plane();
    BK_Plane to = out.Plane();
    ASSERT_EQ(BK_PlaneUpsampleInt(nullptr, run % 2 ? pool.pool : nullptr, &from, &to, factor), 0);
    out.Expect(expected, "enlarged");
  }
  Bytes pair(2, 1), row(12, 6);
  pair.Fill([](int64_t x, int64_t) { return 255 * x; });
  const BK_Plane from = pair.Plane();
  BK_Plane to = row.Plane();
  ASSERT_EQ(BK_PlaneUpsampleInt(nullptr, nullptr, &from, &to, 6), 0);
  for (const auto& [x, value] : {std::pair{0, 0}, {1, 42}, {2, 85}, {3, 128}, {4, 169}, {5, 212}, {6, 255}, {11, 255}})
    EXPECT_EQ(row.At(x, 0), value);
}

struct Hub {
  int64_t from, to_width, to_height;
  int mode;
};

// Whatever the factor, every pixel is written, and a flat plane stays flat.
TEST(KitResize, MaskSizes) {
  for (const Hub& hub : {Hub{10, 40, 40, 2},
                         {10, 43, 40, 2},
                         {10, 45, 40, 2},
                         {10, 130, 130, 2},
                         {40, 10, 10, 2},
                         {10, 10, 17, 2},
                         {10, 11, 11, 2},
                         {10, 163, 160, 2},
                         {5, 320, 322, 2},
                         {40, 11, 9, 2},
                         {40, 13, 77, 1},
                         {40, 13, 7, 7},
                         {3, 1, 1, 2}}) {
    Bytes in(hub.from, hub.from), out(hub.to_width, hub.to_height), expected = out;
    in.Fill([](int64_t, int64_t) { return 200; });
    expected.Fill([](int64_t, int64_t) { return 200; });
    const BK_Plane from = in.Plane();
    BK_Plane to = out.Plane();
    ASSERT_EQ(BK_ResizePlane(nullptr, nullptr, &from, &to, hub.mode), 0) << hub.to_width;
    for (int64_t y = 0; y < hub.to_height; ++y)
      for (int64_t x = 0; x < hub.to_width; ++x) ASSERT_NEAR(out.At(x, y), 200, 1) << hub.to_width << " " << hub.mode;
    out.ExpectSurroundings("mask size");
  }
  Bytes in(40, 40), out(10, 10), expected(10, 10);
  expected.Fill([&](int64_t x, int64_t y) { return in.At(4 * x, 4 * y); });
  const BK_Plane from = in.Plane();
  BK_Plane to = out.Plane();
  ASSERT_EQ(BK_ResizePlane(nullptr, nullptr, &from, &to, 2), 0);
  out.Expect(expected, "decimated");
}

TEST(KitResize, Fixed8) {
  for (int run = 0; run < 600; ++run) {
    const int64_t sw = Pick(0, 9) ? PickSide() : 1920, sh = PickSide(), dw = Pick(0, 9) ? PickSide() : 1000,
                  dh = PickSide();
    if (sw == dw && sh == dh) continue;
    Bytes in(sw, sh), out(dw, dh), expected = out;
    const int mode = static_cast<int>(Pick(0, 2));
    const bool smaller = sw >= dw && sh >= dh;
    expected.Fill([&](int64_t x, int64_t y) -> int {
      if (mode == 0) {
        const int64_t step = ((dw >> 1) + (sw << 8)) / dw;
        return in.At(std::min((128 + x * step) >> 8, sw - 1), y * sh / dh);
      }
      if (mode == 2) {
        if (!smaller) return expected.At(x, y);
        const int64_t x0 = x * sw / dw, x1 = (x + 1) * sw / dw, y0 = y * sh / dh, y1 = (y + 1) * sh / dh;
        int largest = 0;
        for (int64_t j = y0; j < y1; ++j)
          for (int64_t i = x0; i < x1; ++i) largest = std::max<int>(largest, in.At(i, j));
        return (largest + in.At((x0 + x1) / 2, (y0 + y1) / 2)) >> 1;
      }
      const int64_t sx = smaller ? x * sw * 256 / dw : x * ((sw << 8) / dw);
      const int64_t sy = smaller ? y * sh * 256 / dh : y * ((sh << 8) / dh);
      const int64_t x0 = sx >> 8, y0 = sy >> 8, fx = sx & 255, fy = sy & 255;
      if (!smaller && (x0 + 1 >= sw || y0 + 1 >= sh)) return in.At(x0, y0);
      return static_cast<int>((in.At(x0, y0) * (256 - fx) * (256 - fy) + in.Clamped(x0 + 1, y0) * fx * (256 - fy) +
                               in.Clamped(x0, y0 + 1) * (256 - fx) * fy + in.Clamped(x0 + 1, y0 + 1) * fx * fy) >>
                              16);
    });
    BK_ResizePlaneQ8(in.data(), in.pitch(), sw, sh, out.data(), out.pitch(), dw, dh, static_cast<uint32_t>(mode));
    out.Expect(expected, "8.8 steps");
  }
}

TEST(KitResize, Double) {
  uint8_t in[] = {0, 255}, out[4];
  BK_ResizePlaneDouble(in, 2, 2, 1, out, 4, 4, 1, 1);
  EXPECT_EQ(out[0] << 24 | out[1] << 16 | out[2] << 8 | out[3], 0x007FFFFF);
  for (int run = 0; run < 300; ++run) {
    Bytes from(PickSide(), PickSide()), to(PickSide(), PickSide());
    from.Fill([](int64_t, int64_t) { return 200; });
    BK_ResizePlaneDouble(from.data(), from.pitch(), from.width(), from.height(), to.data(), to.pitch(), to.width(),
                         to.height(), static_cast<uint32_t>(run % 2));
    for (int64_t i = 0; i < to.width() * to.height(); ++i)
      ASSERT_NEAR(to.At(i % to.width(), i / to.width()), 200, 2) << i;
    to.ExpectSurroundings("double");
  }
}

TEST(KitResize, ShortsLinearly) {
  int16_t in[] = {0, 100}, out[8] = {};
  const BK_Buffer from = {reinterpret_cast<uint8_t*>(in), kit::kS16, 2, 1, 2};
  BK_Buffer to = {reinterpret_cast<uint8_t*>(out), kit::kS16, 4, 1, 4};
  ASSERT_EQ(BK_ResizeBuffer(nullptr, &from, &to, 2), 0);
  EXPECT_EQ(out[1], 50);
  EXPECT_EQ(out[3], 100);
  in[1] = -6;
  to.width = 8;
  ASSERT_EQ(BK_ResizeBuffer(nullptr, &from, &to, 2), 0);
  EXPECT_EQ(out[1], -1);  // (3 * 0 - 6 + 2) / 4, rounded down
  EXPECT_EQ(BK_ResizeBuffer(nullptr, &from, &to, 1), kErrorUnsupportedFormat);
}

TEST(KitResize, ReducesPictures) {
  for (const uint32_t format : {kKitNv21, kKitI420, kKitYuyv, kKitUyvy, kKitYvyuTurned, kKitBgr, kKitNv16}) {
    const bool averaged = format == kKitUyvy || format == kKitYvyuTurned;
    for (const int64_t factor : {1, 2, 4, 6}) {
      const int64_t width = 2 * Pick(1, 150), height = 2 * Pick(1, 4);
      Picture in(format, width * factor, height * factor), out(kKitYuv, width, height), expected = out;
      expected.Fill([&](int64_t x, int64_t y) -> uint32_t {
        const uint32_t pixel = in.Pixel(x * factor, y * factor);
        if (format == kKitBgr) {
          uint32_t yuv;
          BK_RgbToYuv((pixel & 255) << 16 | (pixel & 0xFF00) | pixel >> 16, &yuv);
          return yuv;
        }
        if (!averaged) return pixel;
        uint32_t sums[3] = {};
        for (int64_t i = 0; i < factor * factor; ++i)
          for (int c = 0; c < 3; ++c)
            sums[c] += in.Pixel(x * factor + i % factor, y * factor + i / factor) >> (16 - 8 * c) & 255;
        const auto n = static_cast<uint32_t>(factor * factor);
        return sums[0] / n << 16 | sums[1] / n << 8 | sums[2] / n;
      });
      BK_DownscaleImage(in.get(), out.get(), factor, factor);
      out.Expect(expected, "reduced");
    }
  }
  // At its own format the chroma of two pixels is averaged over both.
  Picture in(kKitYuyv, 8, 2), out(kKitYuyv, 4, 1);
  BK_DownscaleImage(in.get(), out.get(), 2, 2);
  uint32_t luma = 0, u = 0;
  for (int64_t i = 0; i < 4; ++i) {
    luma += in.Pixel(2 + i % 2, i / 2) >> 16;
    u += in.Pixel(2 * (i % 2), i / 2) >> 8 & 255;
  }
  EXPECT_EQ(out.Pixel(1, 0) >> 8, luma / 4 << 8 | u / 4);
}

TEST(KitResize, LumaToAnySize) {
  for (const uint32_t format : kAllFormats) {
    if (!kit::LayoutOf(format)->yuv || format == kKitYuv) continue;
    Picture in(format, 64, 48);
    Bytes out(PickSide(), PickSide()), expected = out;
    const int64_t step_x = (64 << 16) / out.width(), step_y = (48 << 16) / out.height();
    expected.Fill([&](int64_t x, int64_t y) { return in.Pixel(x * step_x >> 16, y * step_y >> 16) >> 16; });
    ASSERT_EQ(BK_ResampleLumaNearest(in.get(), out.data(), out.pitch(), out.width(), out.height()), 0);
    out.Expect(expected, "luma");
  }
  Picture yuv(kKitYuv, 8, 8);
  uint8_t sample;
  EXPECT_EQ(BK_ResampleLumaNearest(yuv.get(), &sample, 1, 1, 1), kErrorUnsupportedFormat);
}

// Wide templates shrink by different numbers across and down.
TEST(KitResize, MeansOfBlocksWiderThanHigh) {
  constexpr uint8_t kFrom[4][6] = {{10, 10, 10, 90, 90, 90}, {10, 10, 10, 90, 90, 90}, {50, 50, 50}, {50, 50, 50}};
  uint8_t to[4] = {};
  MK_ResizePlane(kFrom[0], 6, 6, 4, to, 2, 2, 2, 4);
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(to[i], kFrom[i / 2 * 2][i % 2 * 3], 1) << i;
}

}  // namespace
