#include "kit/box_mean.h"

#include <algorithm>

#include "kit/support.h"
#include "support/same.h"

using namespace kit_test;

namespace {

struct Pool {
  Pool() { EXPECT_EQ(BK_ThreadsInit(nullptr, &pool), 0); }
  ~Pool() { BK_ThreadsUninit(pool); }
  BK_ThreadPool* pool = nullptr;
};

template <typename At>
int64_t Sum(At at, int64_t x, int64_t y, int64_t radius) {
  int64_t sum = 0;
  for (int64_t j = -radius; j <= radius; ++j)
    for (int64_t i = -radius; i <= radius; ++i) sum += at(x + i, y + j);
  return sum;
}

struct ByteFilter {
  const char* name;
  bool rounded;
  int64_t more;  // pixels that a side must have beyond the window
  Result (*run)(BK_ThreadPool* pool, Bytes* in, Bytes* out, int64_t radius);
};

const ByteFilter kByteFilters[] = {
    {"parallel", true, 0,
     [](BK_ThreadPool* pool, Bytes* in, Bytes* out, int64_t radius) {
       const BK_Plane from = in->Plane();
       BK_Plane to = out->Plane();
       return BK_BoxMeanParallel(nullptr, pool, &from, &to, radius);
     }},
    {"plain", false, 1,
     [](BK_ThreadPool*, Bytes* in, Bytes* out, int64_t radius) {
       return BK_BoxMean8(nullptr, in->data(), static_cast<int32_t>(in->pitch()), static_cast<int32_t>(in->width()),
                          static_cast<int32_t>(in->height()), out->data(), static_cast<int32_t>(radius));
     }},
    {"padded", false, -1000,
     [](BK_ThreadPool* pool, Bytes* in, Bytes* out, int64_t radius) {
       return BK_BoxMeanPaddedParallel(nullptr, pool, in->data(), out->data(), static_cast<int32_t>(in->pitch()),
                                       static_cast<int32_t>(in->width()), static_cast<int32_t>(in->height()),
                                       static_cast<int32_t>(radius));
     }},
};

// Against the sum of every window. The first row of each strip is divided, the others use a reciprocal.
VECTOR_TEST(KitBoxMean, Bytes) {
  const Pool pool;
  for (const ByteFilter& filter : kByteFilters)
    for (int run = 0; run < 120; ++run) {
      const bool tall = run % 4 == 0, with_pool = run % 2 == 0;
      const int64_t width = PickSide(70), height = tall ? 260 : PickSide(70), radius = Pick(0, tall ? 12 : 20);
      Bytes in(width, height), out(width, height, in.pitch()), expected = out;
      const bool padded = filter.more < 0,
                 works = padded || (radius > 0 && std::min(width, height) > 2 * radius + filter.more);
      const bool split = padded || (filter.rounded && with_pool && 2 * radius + 1 < height / 8);
      const int64_t area = (2 * radius + 1) * (2 * radius + 1), strip = height / 4;
      if (works) {
        expected.Fill([&](int64_t x, int64_t y) {
          const int64_t sum = Sum([&](int64_t i, int64_t j) { return in.Clamped(i, j); }, x, y, radius);
          const bool first = split ? (strip > 0 ? y % strip == 0 && y / strip < 4 : y == 0) : y == 0;
          if (first) return (sum + (filter.rounded ? area / 2 : 0)) / area;
          return filter.rounded ? (sum * ((1 << 22) / area) + (1 << 21)) >> 22 : (sum * ((1 << 20) / area)) >> 20;
        });
      }
      ASSERT_EQ(filter.run(with_pool ? pool.pool : nullptr, &in, &out, radius), 0);
      out.Expect(expected, filter.name);
      if (!works) continue;
      ASSERT_EQ(filter.run(with_pool ? pool.pool : nullptr, &in, &in, radius), 0);
      in.Expect(expected, filter.name);
    }
}

TEST(KitBoxMean, EdgesRepeat) {
  Bytes column(8, 8);
  column.Fill([](int64_t x, int64_t) { return x == 0 ? 255 : 0; });
  BK_Plane plane = column.Plane();
  ASSERT_EQ(BK_BoxMeanParallel(nullptr, nullptr, &plane, &plane, 1), 0);
  for (int64_t y = 0; y < 8; ++y)
    for (const auto& [x, value] : {std::pair{0, 170}, {1, 85}, {2, 0}}) EXPECT_EQ(column.At(x, y), value);
}

// Radii up to the largest that columns of 16 bits can hold, and beyond.
VECTOR_TEST(KitBoxMean, WideWindows) {
  for (const int64_t radius : {48, 63, 64, 127, 128, 129}) {
    Bytes in(2 * radius + 3, 2 * radius + 2), out = in;
    in.Fill([](int64_t, int64_t) { return 255; });
    ASSERT_EQ(kByteFilters[0].run(nullptr, &in, &out, radius), 0);
    const int64_t area = (2 * radius + 1) * (2 * radius + 1);
    EXPECT_EQ(out.At(3, 0), 255);
    EXPECT_EQ(out.At(3, 5), (255 * area * ((1 << 22) / area) + (1 << 21)) >> 22) << radius;
  }
}

template <typename Sample>
void CheckElements(uint32_t code, int64_t low, int64_t high) {
  for (int run = 0; run < 60; ++run) {
    const int64_t width = PickSide(50), height = PickSide(50), radius = Pick(0, 30),
                  area = (2 * radius + 1) * (2 * radius + 1);
    std::vector<Sample> in(static_cast<size_t>(width * height)), out = in;
    for (Sample& sample : in) sample = static_cast<Sample>(Pick(low, high));
    const auto buffer = [&](std::vector<Sample>& samples) {
      return BK_Buffer{reinterpret_cast<uint8_t*>(samples.data()), code, static_cast<int32_t>(width),
                       static_cast<int32_t>(height), static_cast<int32_t>(width)};
    };
    BK_Buffer from = buffer(in), to = buffer(out);
    ASSERT_EQ(BK_BoxMeanBuffer(nullptr, nullptr, &from, &to, radius), 0);
    const auto at = [&](int64_t x, int64_t y) {
      return int64_t{in[static_cast<size_t>(std::clamp<int64_t>(y, 0, height - 1) * width +
                                            std::clamp<int64_t>(x, 0, width - 1))]};
    };
    for (int64_t y = 0; y < height; ++y)
      for (int64_t x = 0; x < width; ++x)
        ASSERT_EQ(out[static_cast<size_t>(y * width + x)],
                  static_cast<Sample>((Sum(at, x, y, radius) + area / 2) / area));
    ASSERT_EQ(BK_BoxMeanBuffer(nullptr, nullptr, &from, &from, radius), 0);
    EXPECT_TRUE(Same(in, out));
  }
}

VECTOR_TEST(KitBoxMean, Shorts) {
  CheckElements<int16_t>(kit::kS16, -32768, 32767);
  CheckElements<uint16_t>(kit::kU16, 0, 500);
  std::vector<uint16_t> white(20 * 20, 65535), mean = white;  // the largest sums there are
  BK_Buffer buffer = {reinterpret_cast<uint8_t*>(mean.data()), kit::kU16, 20, 20, 20};
  ASSERT_EQ(BK_BoxMeanBuffer(nullptr, nullptr, &buffer, &buffer, 127), 0);
  EXPECT_TRUE(Same(mean, white));
  BK_Buffer other = {nullptr, kit::kU32, 4, 4, 4};
  EXPECT_EQ(BK_BoxMeanBuffer(nullptr, nullptr, &other, &other, 1), kErrorUnsupportedFormat);
}

VECTOR_TEST(KitBoxMean, SignedMaps) {
  for (int run = 0; run < 60; ++run) {
    const auto width = static_cast<int32_t>(PickSide(50)), height = static_cast<int32_t>(PickSide(50)),
               radius = static_cast<int32_t>(Pick(0, 12));
    std::vector<int32_t> in(static_cast<size_t>(width) * static_cast<size_t>(height)), expected;
    for (int32_t& value : in) value = static_cast<int32_t>(Pick(-66000, 66000));
    expected = in;
    if (radius > 0 && std::min(width, height) > 2 * radius + 1)
      for (int64_t y = 0; y < height; ++y)
        for (int64_t x = 0; x < width; ++x)
          expected[static_cast<size_t>(y * width + x)] = static_cast<int32_t>(
              Sum(
                  [&](int64_t i, int64_t j) {
                    return int64_t{in[static_cast<size_t>(std::clamp<int64_t>(j, 0, height - 1) * width +
                                                          std::clamp<int64_t>(i, 0, width - 1))]};
                  },
                  x, y, radius) /
              ((2 * radius + 1) * (2 * radius + 1)));
    ASSERT_EQ(BK_BoxMean32(nullptr, in.data(), width, height, in.data(), radius), 0);
    EXPECT_TRUE(Same(in, expected));
  }
}

// The window is cut at the edges; whole windows whose side is a power of two are not rounded.
VECTOR_TEST(KitBoxMean, Clipped) {
  for (int run = 0; run < 200; ++run) {
    const int64_t width = PickSide(), height = PickSide(), side = Pick(0, 3) ? Pick(1, 20) : 1 << Pick(0, 5);
    Bytes in(width, height), out(width, height), expected = out;
    if (side < std::min(width, height))
      expected.Fill([&](int64_t x, int64_t y) {
        int64_t sum = 0, area = 0;
        for (int64_t j = y - side / 2; j < y - side / 2 + side; ++j)
          for (int64_t i = x - side / 2; i < x - side / 2 + side; ++i)
            if (i >= 0 && i < width && j >= 0 && j < height) sum += in.At(i, j), ++area;
        const bool plain = area == side * side && (side & (side - 1)) == 0;
        return plain ? sum / area : (sum + area / 2) / area;
      });
    const auto run_filter = [&](Bytes& to) {
      return BK_BoxMeanClipped(nullptr, in.data(), in.pitch(), kit::kU8, to.data(), to.pitch(), kit::kU8, width,
                               static_cast<uint32_t>(height), static_cast<uint32_t>(side));
    };
    ASSERT_EQ(run_filter(out), 0);
    out.Expect(expected, "clipped");
    if (side >= std::min(width, height)) continue;
    ASSERT_EQ(run_filter(in), 0);
    in.Expect(expected, "clipped in place");
  }
}

TEST(KitBoxMean, OnlyInsideTheMasksRectangle) {
  Bytes mask(100, 100);
  const Bytes before = mask;
  BK_Plane plane = mask.Plane();
  plane.rect = {10, 10, 20, 20};
  ASSERT_EQ(BK_SmoothMaskRect(nullptr, &plane, &plane, 8), 0);
  EXPECT_EQ(plane.rect.left, 6);
  EXPECT_EQ(plane.rect.bottom, 24);
  int64_t changed = 0;
  for (int64_t y = 0; y < 100; ++y)
    for (int64_t x = 0; x < 100; ++x) {
      const bool inside = x >= 6 && x < 24 && y >= 6 && y < 24;
      if (!inside) {
        ASSERT_EQ(mask.At(x, y), before.At(x, y)) << x << ", " << y;
      }
      changed += inside && mask.At(x, y) != before.At(x, y);
    }
  EXPECT_GT(changed, 250);
}

TEST(KitBoxMean, FadesOutsideThePlane) {
  Bytes flat(9, 7), out(9, 7);
  flat.Fill([](int64_t, int64_t) { return 90; });
  const BK_Plane from = flat.Plane();
  BK_Plane to = out.Plane();
  ASSERT_EQ(MK_BoxMeanPlane(nullptr, &from, &to, 3), kOk);
  EXPECT_EQ(out.At(4, 3), 89);
  EXPECT_EQ(out.At(4, 0), 59);
  EXPECT_EQ(out.At(8, 6), 39);
  ASSERT_EQ(MK_BoxMeanPlane(nullptr, &from, &to, 4), kOk);
  EXPECT_EQ(out.At(4, 3), 90);
}

TEST(KitBoxMean, IntegralImage) {
  Bytes in(5, 4);
  uint32_t sums[5 * 6], squares[5 * 6];
  for (const int32_t code : {kit::kU8, kit::kS8}) {
    BK_IntegralImage(in.data(), static_cast<uint32_t>(in.pitch()), code, sums, squares, 6, 5, 4);
    for (const auto& [width, height] : {std::pair{3, 2}, {5, 4}}) {
      int64_t sum = 0, square = 0;
      for (int64_t i = 0; i < width * height; ++i) {
        const uint8_t sample = in.At(i % width, i / width);
        const int64_t value = code == kit::kU8 ? sample : static_cast<int8_t>(sample);
        sum += value;
        square += value * value;
      }
      EXPECT_EQ(sums[height * 6 + width], static_cast<uint32_t>(sum));
      EXPECT_EQ(squares[height * 6 + width], static_cast<uint32_t>(square));
    }
    EXPECT_EQ(sums[0] + sums[5] + sums[6] + sums[12], 0u);
  }
}

// Memory that fails leaves the picture alone and nothing behind.
TEST(KitBoxMean, WithoutMemory) {
  for (const ByteFilter& filter : kByteFilters)
    for (int64_t n = 1; n < 3; ++n) {
      Bytes plane(40, 40);
      const Bytes before = plane;
      const int64_t blocks = platform::LiveHeapBlocks();
      platform::FailAllocation(n);
      EXPECT_EQ(filter.run(nullptr, &plane, &plane, 3), kErrorNoMemory);
      EXPECT_EQ(platform::FailAllocation(0), 0);
      EXPECT_EQ(platform::LiveHeapBlocks(), blocks);
      plane.Expect(before, "without memory");
    }
}

}  // namespace
