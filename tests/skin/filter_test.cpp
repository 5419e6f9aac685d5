// The edge-preserving filter of skin smoothing, against the formula written plainly.
#include <gtest/gtest.h>

#include <algorithm>

#include "features/skin/smoothing/detail_layers.h"
#include "features/skin/smoothing/edge_rows.h"
#include "features/skin/smoothing/edge_smooth.h"
#include "support/same.h"
#include "tests/skin/planes.h"

using namespace skin_soften;

namespace {

struct GainAndOffset {
  int gain, offset;
};

GainAndOffset Expected(const TestPlane& source, int64_t x, int64_t y, int r, int strength, float eps, int type) {
  uint64_t sum = 0, squares = 0, area = 0;
  for (int64_t j = y - r; j <= y + r; ++j)
    for (int64_t i = x - r; i <= x + r; ++i, ++area) {
      const uint64_t p =
          source.at(std::clamp<int64_t>(i, 0, source.width() - 1), std::clamp<int64_t>(j, 0, source.height() - 1));
      sum += p;
      squares += p * p;
    }
  const int mean = static_cast<int>((sum + area / 2) / area);
  const int v = std::max(static_cast<int>((squares + area / 2) / area) - mean * mean, 0);
  const float held = type == 0   ? eps
                     : type == 1 ? eps * 100.0f / static_cast<float>(v + 1)
                                 : eps * 10000.0f / static_cast<float>(v * v + 1);
  const int kept = static_cast<int>(static_cast<float>(255 * v) / (static_cast<float>(v) + held));
  int k = (strength * (255 - kept)) >> 8;
  if (type != 1 && mean < 64) k = (mean * k) >> 6;
  return {255 - k, (mean * (k + 1) + 128) >> 8};
}

}  // namespace

TEST(SkinFilter, RowsFollowTheFormula) {
  uint32_t seed = 1;
  for (const int radius : {1, 2, 7, 63, 64})
    for (const int width : {1, 9, 18, 101})
      for (const int type : {0, 1, 2})
        for (const bool weighted : {false, true}) {
          if (type == 2 && !weighted) continue;
          SCOPED_TRACE(testing::Message() << "radius " << radius << " width " << width << " type " << type << weighted);
          const int height = 12, level = 201;
          const int low = seed % 3 == 0 ? 90 : 0, high = seed % 3 == 0 ? 120 : seed % 3 == 1 ? 80 : 255;
          const TestPlane source = TestPlane::Noise(width, height, seed++, low, high);
          const TestPlane weight = TestPlane::Noise(width, height, seed++);
          TestPlane gain(width, height), offset(width, height);
          constexpr float eps = 200.0f;
          const SkinSoften_FilterBand filter = {
              source.get(), weighted ? weight.get() : nullptr, gain.get(), offset.get(), 0, radius, level, eps, type};
          ASSERT_EQ(SkinSoften_LocalVarianceRows(nullptr, filter, 0, 5), kOk);
          ASSERT_EQ(SkinSoften_LocalVarianceRows(nullptr, filter, 5, height), kOk);
          int wrong = 0;
          for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
              const int strength = weighted ? (level * weight.at(x, y)) >> 8 : level;
              const GainAndOffset want = Expected(source, x, y, radius, strength, eps, type);
              wrong += gain.at(x, y) != want.gain || offset.at(x, y) != want.offset;
            }
          EXPECT_EQ(wrong, 0);
        }
}

// In strips, of which none may see what the one before it wrote: neither in a plane that is narrower than the window.
TEST(SkinFilter, TheDestinationMayBeTheSource) {
  BK_ThreadPool* pool = nullptr;
  ASSERT_EQ(BK_ThreadsInit(nullptr, &pool), kOk);
  for (BK_ThreadPool* const own : {static_cast<BK_ThreadPool*>(nullptr), pool})
    for (const int width : {9, 40}) {
      const TestPlane source = TestPlane::Noise(width, 200, 1, 100, 140);
      TestPlane same(source), other(source);
      const auto smooth = [&](const TestPlane& from, TestPlane* to) {
        return SkinSoften_EdgeSmooth(nullptr, own, nullptr, from.get(), to->get(), 8, 1, 100, 2000.0f, kGainVariance);
      };
      ASSERT_EQ(smooth(source, &other), kOk);
      ASSERT_EQ(smooth(same, &same), kOk);
      EXPECT_TRUE(Same(same, other)) << width;
    }
  BK_ThreadsUninit(pool);
}

TEST(SkinDetailLayers, DetailsRiseByUpToTenLevels) {
  // Lines of one pixel, 4 and 100 levels above and below their surroundings; under a mask, only the right half changes.
  TestPlane source(64, 64, 120), mask(64, 64);
  for (int y = 0; y < 64; ++y) {
    for (const int x : {8, 40}) source.at(x, y) = 124, source.at(x + 8, y) = 220, source.at(x + 16, y) = 20;
    for (int x = 32; x < 64; ++x) mask.at(x, y) = 255;
  }
  for (const int32_t base : {kDetailsOverMean, kDetailsOverEdges, kDetailsOfEdgesOverMean})
    for (const bool masked : {false, true}) {
      SCOPED_TRACE(testing::Message() << base << masked);
      TestPlane out(source);
      ASSERT_EQ(SkinSoften_SmoothBuffer(nullptr, nullptr, masked ? mask.get() : nullptr, source.get(), out.get(), 3,
                                        100, 0, base),
                kOk);
      EXPECT_EQ(out.at(16, 30), masked ? 220 : 230);
      EXPECT_EQ(out.at(48, 30), 230);
      EXPECT_EQ(out.at(56, 30), 20);  // dark details have a gain of 0
      EXPECT_GE(out.at(40, 30), 124);
    }
  TestPlane curve(32, 32);
  for (const auto& [luma, wanted] : {std::pair{0, 76}, {64, 120}, {128, 222}, {255, 255}}) {
    ASSERT_EQ(SkinSoften_CurveMask(nullptr, TestPlane(64, 64, luma).get(), curve.get()), kOk);
    EXPECT_EQ(curve.at(16, 16), wanted);
  }
}
