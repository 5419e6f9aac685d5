#include "imgconv/resize/resize.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "imgconv/resize/rows.h"
#include "imgconv/targets.h"
#include "platform/memory.h"
#include "support/same.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Noise(size_t count, uint32_t seed = 1) {
  std::mt19937 random(seed);
  Bytes bytes(count);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  return bytes;
}

struct Position {
  int first, second, weight;
};

Position Place(float before, float after, int size) {
  const int first = before < 0 ? 0 : static_cast<int>(before);
  const int second = after > static_cast<float>(size - 1) ? size - 1 : static_cast<int>(after);
  return {first, second, static_cast<int>(std::fabs(before - static_cast<float>(first)) * 256)};
}

Position Column(int x, int from, int to, bool fused) {
  const float scale = static_cast<float>(from) / static_cast<float>(to), t = static_cast<float>(x) + 0.5f;
  if (fused) return Place(std::fma(t, scale, -0.5f), std::fma(t, scale, 0.5f), from);
  const float c = t * scale;
  return Place(c - 0.5f, c + 0.5f, from);
}

struct Grey {
  int width, height, pitch;
  Bytes bytes;
  Grey(int w, int h, int gap, uint32_t seed)
      : width(w), height(h), pitch(w + gap), bytes(Noise(static_cast<size_t>(h) * (w + gap), seed)) {}
  uint8_t& at(int x, int y) { return bytes[static_cast<size_t>(y) * pitch + x]; }
};

uint8_t Expected(Grey& from, int width, int height, int x, int y, bool nearest, bool fused) {
  const Position c = Column(x, from.width, width, fused), r = Column(y, from.height, height, false);
  if (nearest) return from.at(c.weight <= 127 ? c.first : c.second, r.weight <= 127 ? r.first : r.second);
  const auto across = [&](int row) {
    return (256 - c.weight) * from.at(c.first, row) + c.weight * from.at(c.second, row);
  };
  return static_cast<uint8_t>(((256 - r.weight) * across(r.first) + r.weight * across(r.second)) >> 16);
}

void ExpectPlane(int w, int h, int to_w, int to_h, bool nearest) {
  SCOPED_TRACE(testing::Message() << w << " x " << h << " to " << to_w << " x " << to_h << (nearest ? " nearest" : ""));
  Grey from(w, h, 3, 7), to(to_w, to_h, 5, 8);
  Grey wanted = to;
  for (int y = 0; y < to_h; ++y)
    for (int x = 0; x < to_w; ++x) wanted.at(x, y) = Expected(from, to_w, to_h, x, y, nearest, true);
  std::vector<uint16_t> work(static_cast<size_t>(5 * to_w));
  // The source ends where its last row's payload ends: a read beyond it is one beyond the heap block.
  from.bytes.resize(from.bytes.size() - 3);
  from.bytes.shrink_to_fit();
  ASSERT_EQ(0, (nearest ? RSZ_ResizePlaneNearest : RSZ_ResizePlaneBilinear)(
                   work.data(), 10 * to_w, from.bytes.data(), w, h, from.pitch, to.bytes.data(), to_w, to_h, to.pitch));
  ASSERT_TRUE(Same(wanted.bytes, to.bytes));
}

TEST(ResizePlane, TablesOfAnEnlargementAndAReduction) {
  struct Case {
    Bytes row, bilinear, nearest;
  } cases[] = {{{0, 255}, {0, 63, 191, 255}, {0, 0, 255, 255}}, {{10, 21, 30, 41}, {15, 35}, {21, 41}}};
  for (const Case& c : cases) {
    const int n = static_cast<int>(c.bilinear.size()), from = static_cast<int>(c.row.size());
    Bytes out(c.bilinear.size());
    std::vector<uint16_t> work(c.bilinear.size() * 5);
    EXPECT_EQ(0, RSZ_ResizePlaneBilinear(work.data(), 10 * n, c.row.data(), from, 1, from, out.data(), n, 1, n));
    EXPECT_EQ(c.bilinear, out);
    EXPECT_EQ(0, RSZ_ResizePlaneNearest(work.data(), 10 * n, c.row.data(), from, 1, from, out.data(), n, 1, n));
    EXPECT_EQ(c.nearest, out);
  }
  std::vector<uint16_t> fx(9), left(9), right(9);
  imgconv::FillColumns({fx.data(), left.data(), right.data()}, 3, 9, imgconv::Rounding::kOnce);
  EXPECT_EQ(fx, (std::vector<uint16_t>{85, 0, 85, 170, 0, 85, 170, 0, 85}));
  EXPECT_EQ(left, (std::vector<uint16_t>{0, 0, 0, 0, 1, 1, 1, 2, 2}));
  EXPECT_EQ(right, (std::vector<uint16_t>{0, 1, 1, 1, 2, 2, 2, 2, 2}));
}

void ExpectPlanes() {
  std::mt19937 random(3);
  for (int i = 0; i < 200; ++i) {
    // Five bands of the width's ratio, from enlarging to less than a quarter.
    const double ratio[] = {2.5, 0.9, 0.45, 0.32, 0.13};
    const int to_w = 1 + static_cast<int>(random() % 90), to_h = 1 + static_cast<int>(random() % 30);
    const double spread = 0.8 + 0.4 * (random() % 1000) / 1000;
    const int w = std::max(1, static_cast<int>(to_w / ratio[i % 5] * spread)), h = 1 + static_cast<int>(random() % 40);
    ExpectPlane(w, h, to_w, to_h, i % 4 == 3);
  }
  for (const int ratio : {1, 2, 4, 8, 16})  // whole ratios, the same in both directions
    for (const int to_w : {1, 7, 8, 33, 70}) ExpectPlane(to_w * ratio, 5 * ratio, to_w, 5, false);
  ExpectPlane(4000, 6, 1472, 4, false);
  ExpectPlane(512, 3, 4000, 24, false);
}

TEST(ResizePlane, EqualsTheFormulaAtEverySizeRatio) { test::ForEachTarget(ExpectPlanes); }

TEST(ResizePlane, RefusesWithoutWriting) {
  const Bytes from = Noise(64);
  Bytes to(16, 9), work(40);
  EXPECT_EQ(-2, RSZ_ResizePlaneBilinear(work.data(), 39, from.data(), 8, 8, 8, to.data(), 4, 4, 4));
  EXPECT_EQ(-2, RSZ_ResizePlaneNearest(work.data(), 39, from.data(), 8, 8, 8, to.data(), 4, 4, 4));
  EXPECT_EQ(-2, RSZ_ResizePlaneNearest(work.data(), 40, from.data(), 8, 8, 8, to.data(), -4, 4, 4));
  EXPECT_EQ(-1, RSZ_ResizePlaneBilinear(nullptr, 40, from.data(), 8, 8, 8, to.data(), 4, 4, 4));
  EXPECT_EQ(-1, RSZ_ResizePlaneBilinear(work.data(), 40, nullptr, 8, 8, 8, to.data(), 4, 4, 4));
  EXPECT_EQ(-2, RSZ_ResizePlaneNearest(work.data(), 40, Bytes(65537).data(), 65537, 1, 65537, to.data(), 4, 4, 4));
  EXPECT_EQ(0, RSZ_ResizePlaneBilinear(work.data(), 40, from.data(), 8, 8, 8, to.data(), 0, 4, 4));
  EXPECT_EQ(Bytes(16, 9), to);
}

// A semi-planar frame whose chroma plane has a pitch of its own.
struct Frame {
  Grey luma, chroma;
  ImageDesc desc{};
  Frame(int w, int h, uint32_t seed) : luma(w, h, 2, seed), chroma(w / 2 * 2, std::max(1, h / 2), 6, seed + 1) {
    desc = {BELVISTA_NV21, w, h, 0, {luma.bytes.data(), chroma.bytes.data()}, {luma.pitch, chroma.pitch}};
  }
  Frame(const Frame&) = delete;
};

struct FrameCase {
  int w, h, to_w, to_h;
};

TEST(ResizeFrame, EveryRatioBandEqualsTheFormula) {
  for (const FrameCase c : {FrameCase{64, 20, 128, 40},
                            {128, 24, 72, 14},
                            {192, 16, 96, 8},
                            {144, 18, 48, 6},
                            {400, 30, 64, 10},
                            {33, 21, 18, 11},
                            {64, 32, 64, 32},
                            {50, 20, 2, 4},
                            {7, 3, 20, 9}})
    for (const int mode : {0, 1, 2}) {  // all rows at once; by format in two ranges; nearest
      SCOPED_TRACE(testing::Message() << c.w << " x " << c.h << " to " << c.to_w << " x " << c.to_h << " mode "
                                      << mode);
      if (mode != 0 && c.to_w <= 2) continue;
      Frame from(c.w, c.h, 3), to(c.to_w, c.to_h, 5);
      Grey luma = to.luma, chroma = to.chroma;
      for (int y = 0; y < c.to_h; ++y)
        for (int x = 0; x < c.to_w; ++x) luma.at(x, y) = Expected(from.luma, c.to_w, c.to_h, x, y, mode == 2, false);
      for (int j = 0; j < c.to_h / 2; ++j)
        for (int x = 0; x < c.to_w; ++x) {
          const int row = std::min(Column(2 * j, c.h, c.to_h, false).first / 2, c.h / 2 - 1);
          const int pair = std::min(Column(x / 2 * 2, c.w, c.to_w, false).first / 2, c.w / 2 - 1);
          chroma.at(x, j) = from.chroma.at(2 * pair + x % 2, row);
        }
      std::vector<uint16_t> work(static_cast<size_t>(9 * c.to_w));
      if (mode == 0) {
        ASSERT_EQ(0, RSZ_ResizeSemiPlanar(work.data(), 18 * c.to_w, &from.desc, &to.desc));
      } else {
        const int half = c.to_h / 4 * 2;
        ASSERT_EQ(0, RSZ_ResizeImageByFormat(work.data(), 12 * c.to_w, &from.desc, &to.desc, mode, 0, half));
        ASSERT_EQ(0, RSZ_ResizeImageByFormat(nullptr, 0, &from.desc, &to.desc, mode, half, c.to_h));
      }
      ASSERT_EQ(luma.bytes, to.luma.bytes);
      ASSERT_EQ(chroma.bytes, to.chroma.bytes);
    }
}

TEST(ResizeFrame, RefusesWithoutWriting) {
  Frame from(16, 16, 1), to(8, 8, 2);
  const Bytes before = to.luma.bytes;
  const int64_t blocks = platform::LiveHeapBlocks();
  Bytes work(18 * 8);
  const auto by_format = [&](int size, int first, int end) {
    return RSZ_ResizeImageByFormat(work.data(), size, &from.desc, &to.desc, 0, first, end);
  };
  EXPECT_EQ(-2, RSZ_ResizeSemiPlanar(work.data(), 18 * 8 - 1, &from.desc, &to.desc));
  EXPECT_EQ(-2, by_format(12 * 8 - 1, 0, 8));
  EXPECT_EQ(-2, by_format(12 * 8, 0, 9));
  EXPECT_EQ(-2, by_format(12 * 8, -1, 8));
  EXPECT_EQ(0, by_format(12 * 8, 4, 4));
  to.desc.width = 7;
  EXPECT_EQ(-2, RSZ_ResizeSemiPlanar(work.data(), 18 * 8, &from.desc, &to.desc));
  to.desc.width = 2;
  EXPECT_EQ(-2, by_format(12 * 8, 0, 8));
  to.desc.width = 8;
  to.desc.format = BELVISTA_NV12;
  EXPECT_EQ(-2, by_format(12 * 8, 0, 8));
  to.desc.format = BELVISTA_NV21;
  platform::FailAllocation(1);
  EXPECT_EQ(-1, RSZ_ResizeImageByFormat(nullptr, 0, &from.desc, &to.desc, 0, 0, 8));
  from.desc.plane[1] = nullptr;
  EXPECT_EQ(-1, RSZ_ResizeSemiPlanar(work.data(), 18 * 8, &from.desc, &to.desc));
  EXPECT_EQ(before, to.luma.bytes);
  EXPECT_EQ(blocks, platform::LiveHeapBlocks());
}

}  // namespace
