// The steps to half size and back.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "features/skin/smoothing/haar.h"
#include "features/skin/smoothing/laplacian.h"
#include "kit/mask.h"
#include "support/same.h"
#include "tests/skin/planes.h"

TEST(SkinPyramid, HaarThereAndBackIsTheIdentity) {
  for (const int width : {2, 7, 64, 101}) {
    const TestPlane source = TestPlane::Noise(width, 9, static_cast<uint32_t>(width));
    TestPlane half(width / 2, 4), out(source);
    ASSERT_EQ(SkinSoften_HaarForward(source.get(), half.get()), kOk);
    EXPECT_EQ(half.at(0, 1), (source.at(0, 2) + source.at(1, 2) + source.at(0, 3) + source.at(1, 3)) / 4);
    ASSERT_EQ(SkinSoften_HaarInverse(out.get(), half.get(), out.get()), kOk);
    EXPECT_TRUE(Same(out, source));
  }
}

TEST(SkinPyramid, HaarCarriesAChangeToTheWholeBlock) {
  constexpr int kChange[] = {0, 0, 20, -20, 0};
  TestPlane source = TestPlane::Noise(40, 10, 3), half(20, 5), out(40, 10);  // with white and black
  ASSERT_EQ(SkinSoften_HaarForward(source.get(), half.get()), kOk);
  for (int y = 0; y < 5; ++y)
    for (int x = 0; x < 20; ++x) half.at(x, y) = static_cast<uint8_t>(half.at(x, y) + kChange[y]);
  ASSERT_EQ(SkinSoften_HaarInverse(source.get(), half.get(), out.get()), kOk);
  for (int y = 0; y < 10; ++y)
    for (int x = 0; x < 40; ++x)
      ASSERT_EQ(out.at(x, y), std::clamp(source.at(x, y) + kChange[y / 2], 0, 255)) << x << ", " << y;
  TestPlane masked(40, 10);
  ASSERT_EQ(SkinSoften_HaarInverseMasked(nullptr, 1, source.get(), half.get(), {1, 1, 1}, masked.get()), kOk);
  EXPECT_TRUE(Same(masked, out));
}

TEST(SkinPyramid, TheVideoStepRoundsDetailsDown) {
  // Of a lone pixel and its three neighbours, over enough columns for vectors and a rest. Smoothing may change the
  // mean.
  constexpr struct {
    uint8_t lone, others, mean, lone_after, others_after;
  } kCases[] = {
      {255, 0, 63, 252, 0}, {255, 0, 0, 189, 0}, {255, 0, 255, 255, 192}, {0, 255, 0, 0, 64}, {0, 255, 255, 63, 255}};
  for (const auto& one : kCases) {
    TestPlane source(38, 2, one.others), half(19, 1), out(38, 2);
    for (int x = 0; x < 38; x += 2) source.at(x, 0) = one.lone;
    ASSERT_EQ(SkinSoften_HaarForward(source.get(), half.get()), kOk);
    EXPECT_EQ(half.at(18, 0), one.others == 0 ? 63 : 191);
    BK_PlaneFill(half.get(), one.mean);
    ASSERT_EQ(SkinSoften_HaarInverse8(source.get(), half.get(), out.get()), kOk);
    for (int x = 0; x < 38; ++x) {
      EXPECT_EQ(out.at(x, 0), x % 2 == 0 ? one.lone_after : one.others_after);
      EXPECT_EQ(out.at(x, 1), one.others_after);
    }
  }
}

TEST(SkinPyramid, LaplacianMergeGivesTheInputBack) {
  for (const int width : {3, 64, 101}) {
    for (const bool harsh : {false, true}) {
      const TestPlane source =
          TestPlane::Noise(width, 75, static_cast<uint32_t>(width), harsh ? 0 : 70, harsh ? 255 : 180);
      TestPlane out(source.width(), source.height());
      SkinSoftenLaplacianLevel level;
      ASSERT_EQ(SkinSoften_LaplacianSplit(nullptr, source.get(), &level), kOk);
      EXPECT_EQ(level.low->width, (width + 1) / 2);
      ASSERT_EQ(SkinSoften_LaplacianMerge(nullptr, &level, 100, out.get()), kOk);
      int wrong = 0;
      for (int y = 0; y < 75; ++y)
        for (int x = 0; x < width; ++x)  // black dots on white get weaker, but don't turn white
          wrong += std::abs(out.at(x, y) - source.at(x, y)) > (harsh ? 127 : 0);
      EXPECT_EQ(wrong, 0);
    }
  }
}

// Were it none or two levels, smoothing would put grain on even skin.
TEST(SkinPyramid, LaplacianMergePassesOneLevelOn) {
  for (const int value : {100, 101}) {
    const TestPlane source(38, 21, value);
    TestPlane out(38, 21, 0, 0);
    SkinSoftenLaplacianLevel level;
    ASSERT_EQ(SkinSoften_LaplacianSplit(nullptr, source.get(), &level), kOk);
    BK_PlaneFill(level.low.get(), static_cast<uint8_t>(value + 1));
    ASSERT_EQ(SkinSoften_LaplacianMerge(nullptr, &level, 100, out.get()), kOk);
    EXPECT_TRUE(Same(out, TestPlane(38, 21, value + 1, 0)));
  }
}

// Gains of 1 give the plain step; others count where the mask is set, and never on flat blocks.
TEST(SkinPyramid, GainsFollowTheMask) {
  const TestPlane source = TestPlane::Noise(40, 12, 5, 70, 180);
  TestPlane half(20, 6), out(source), mask(10, 3);
  for (int y = 0; y < 3; ++y)
    for (int x = 5; x < 10; ++x) mask.at(x, y) = 255;
  ASSERT_EQ(SkinSoften_HaarForward(source.get(), half.get()), kOk);
  ASSERT_EQ(SkinSoften_HaarInverseMasked(mask.get(), 2, source.get(), half.get(), {1, 1, 1}, out.get()), kOk);
  EXPECT_TRUE(Same(out, source));
  ASSERT_EQ(SkinSoften_HaarInverseMasked(mask.get(), 2, source.get(), half.get(), {0, 0, 0}, out.get()), kOk);
  for (int x = 0; x < 40; ++x)
    EXPECT_NEAR(out.at(x, 5), x < 20 ? source.at(x, 5) : half.at(x / 2, 2), x < 20 ? 0 : 1) << x;

  SkinSoftenLaplacianLevel level;
  ASSERT_EQ(SkinSoften_LaplacianSplit(nullptr, source.get(), &level), kOk);
  TestPlane plain(40, 12), wide_mask(20, 6);
  for (int y = 0; y < 6; ++y)
    for (int x = 10; x < 20; ++x) wide_mask.at(x, y) = 255;
  ASSERT_EQ(SkinSoften_LaplacianMerge(nullptr, &level, 0, plain.get()), kOk);
  ASSERT_EQ(SkinSoften_LaplacianMerge(nullptr, &level, 0, out.get(), wide_mask.get(), 2), kOk);
  for (int x = 0; x < 40; ++x) {
    const int detail = source.at(x, 5) - plain.at(x, 5);  // a quarter of the dark ones stays
    const double left = x < 20 ? detail : detail < 0 ? detail * 71 / 256.0 : 0;
    EXPECT_NEAR(out.at(x, 5) - plain.at(x, 5), left, x < 20 ? 0 : 1) << x;
  }
}
