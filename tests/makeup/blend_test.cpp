#include "makeup/blend.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kit/mask.h"
#include "makeup/curves.h"
#include "makeup/transforms.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kRed = 0x2020C0;

// A picture of one colour, 16 x 8 pixels, and a mask of one weight over all of it.
struct Sheet {
  Sheet(uint32_t format, uint32_t pixel, uint8_t weight = 255) {
    EXPECT_EQ(MK_AllocImage(nullptr, &image, format, 16, 8), kOk);
    for (int y = 0; y < 8; ++y)
      for (int x = 0; x < 16; ++x) MK_SetPixel(&image, x, y, pixel);
    const MkRect rect = {0, 0, 16, 8};
    mask = OwnedMask(nullptr, &rect);
    for (int64_t i = 0; i < mask->pitch * 8; ++i) mask->data[i] = weight;
  }
  ~Sheet() { MK_FreeImage(nullptr, &image); }
  uint32_t Blend(uint32_t colour, int64_t level, int64_t mode) {
    MK_BlendColor(&image, mask.get(), colour, level, mode);
    return MK_GetPixel(&image, 5, 3);
  }
  MkImage image;
  OwnedMask mask;
};

constexpr uint32_t kFrames[] = {MK_FMT_NV21, MK_FMT_NV12, MK_FMT_YUYV,   MK_FMT_YVYU_R, MK_FMT_I422, MK_FMT_NV16,
                                MK_FMT_I420, MK_FMT_UYVY, MK_FMT_Y8U4V4, MK_FMT_YYUV,   MK_FMT_I444, MK_FMT_YUV24};

TEST(MakeupBlend, EveryLayoutPaintsAlikeOrNotAtAll) {
  constexpr uint32_t kSkin = 0xA07890;
  for (const int64_t mode : {0, 1, 2, 4, 7, 16, 32, 48, 64, 80, 96}) {
    Sheet model(mode == 32 || mode == 80 ? MK_FMT_YUYV : MK_FMT_NV21, kSkin, 200);
    const uint32_t expected = model.Blend(kRed, 200, mode);
    EXPECT_NE(expected, kSkin) << mode;
    int painted = 0;
    for (const uint32_t format : kFrames) {
      Sheet sheet(format, kSkin, 200);
      const uint32_t got = sheet.Blend(kRed, 200, mode);
      if (got == kSkin) continue;
      if (mode == 80 && format != MK_FMT_YUYV) continue;  // a plain blend there
      EXPECT_EQ(got, expected) << std::hex << format << " " << mode;
      ++painted;
    }
    EXPECT_GE(painted, mode == 80 ? 1 : mode == 96 ? 3 : 6) << mode;
  }
}

TEST(MakeupBlend, Values) {
  const struct {
    const char* what;
    uint32_t format, pixel;
    uint8_t weight;
    uint32_t colour;
    int64_t level, mode;
    uint32_t expected;
  } rows[] = {
      {"white times white", MK_FMT_NV21, 0xFF8080, 255, kWhite, 256, 16, 0xFD8080},
      {"white times light grey", MK_FMT_NV21, 0xC88080, 255, kWhite, 256, 16, 0xC78080},
      {"golden skin times pink", MK_FMT_NV21, 0xA060A0, 255, 0x8060FF, 256, 16, 0x6166D4},
      {"lashes in warm light times navy", MK_FMT_NV21, 0x3C6098, 255, 0x800000, 256, 16, 0x007D80},
      {"level 0", MK_FMT_NV21, 0xC89070, 255, kRed, 0, 16, 0xC89070},
      {"no weight", MK_FMT_NV21, 0xC89070, 1, kRed, 256, 64, 0xC89070},
      {"no screen on 4:2:0", MK_FMT_NV12, 0xC89070, 255, kRed, 256, 32, 0xC89070},
      {"no luma screen on planes", MK_FMT_I420, 0xC89070, 255, kRed, 256, 96, 0xC89070},
      {"no colour for grey pictures", MK_FMT_GREY, 0xC88080, 255, kRed, 256, 16, 0xC88080},
      {"nor for this order", MK_FMT_PACKED6, 0xC89070, 255, kRed, 256, 64, 0xC89070},
      {"blue, green, red in memory", MK_FMT_PACKED7, 0x102030, 255, 0x0000FF, 256, 64, 0x1020FF},
      {"white and white, added", MK_FMT_NV21, 0xFF8080, 200, kWhite, 256, 64, 0xFF8080},
      {"white dodged by white", MK_FMT_YUYV, 0xFF8080, 200, kWhite, 256, 80, 0xFF8080},
      {"white screened by white", MK_FMT_YUYV, 0xFF8080, 200, kWhite, 256, 96, 0xFF8080},
      {"white tinted by cyan", MK_FMT_NV21, 0xFF8080, 255, 0xFFFF00, 256, 48, 0xB2AB01},
      {"shifted from the mean to a grey of 200", MK_FMT_NV21, 0x648080, 255, 0xC8C8C8, 256, 4, 0xC88080},
  };
  for (const auto& row : rows) {
    Sheet sheet(row.format, row.pixel, row.weight);
    EXPECT_EQ(sheet.Blend(row.colour, row.level, row.mode), row.expected) << row.what;
  }
}

TEST(MakeupBlend, StaysUnderTheMaskAtEveryEdge) {
  for (const MkRect rect : {MkRect{-5, -3, 4, 4}, MkRect{3, 1, 9, 7}, MkRect{13, 5, 30, 20}, MkRect{20, 20, 30, 30}}) {
    Sheet sheet(MK_FMT_NV21, 0x808080);
    sheet.mask = OwnedMask(nullptr, &rect);
    for (int64_t i = 0; i < sheet.mask->pitch * (rect.bottom - rect.top); ++i) sheet.mask->data[i] = 255;
    sheet.Blend(0, 256, 0);
    for (int y = 0; y < 8; ++y)
      for (int x = 0; x < 16; ++x) {
        const bool inside = x >= rect.left + (rect.left & 1) && x < (rect.right & ~1) &&
                            y >= rect.top + (rect.top & 1) && y < (rect.bottom & ~1);
        EXPECT_EQ(MK_GetPixel(&sheet.image, x, y) < 0x400000, inside) << x << ", " << y;
      }
  }
}

// Pixels are painted in strips, of which a large face has several.
TEST(MakeupBlend, StaysUnderAWideMask) {
  constexpr int kWidth = 1400;
  const auto covered = [](int x) { return x / 200 % 2 == 0; };
  const MkRect rect = {0, 0, kWidth, 2};
  OwnedMask mask(nullptr, &rect);
  for (int x = 0; x < kWidth; ++x) mask->data[x] = mask->data[mask->pitch + x] = covered(x) ? 255 : 0;
  for (const int64_t mode : {0, 16, 48, 64, 112}) {
    MkImage image = {};
    ASSERT_EQ(MK_AllocImage(nullptr, &image, MK_FMT_NV21, kWidth, 2), kOk);
    for (int i = 0; i < 2 * kWidth; ++i) MK_SetPixel(&image, i / 2, i % 2, 0x608080);
    MK_BlendColor(&image, mask.get(), kRed, 256, mode);
    for (int i = 0; i < 2 * kWidth; ++i)
      ASSERT_EQ(MK_GetPixel(&image, i / 2, i % 2) != 0x608080, covered(i / 2)) << mode << ": " << i / 2;
    MK_FreeImage(nullptr, &image);
  }
}

// ---- Curves and turns ----

TEST(MakeupCurves, PassThroughTheirPoints) {
  const MkPoint points[3] = {{10, 40}, {50, 20}, {110, 44}};
  MkCurve spline, parabola, bezier;
  float c[6];
  ASSERT_EQ(MK_BuildSplineCurve(nullptr, points, 3, &spline), kOk);
  ASSERT_EQ(MK_BuildParabolaCurve3(nullptr, points, &parabola, c), kOk);
  ASSERT_EQ(MK_BuildBezierCurve3(nullptr, points, &bezier, nullptr), kOk);
  EXPECT_EQ(parabola.size(), 301);
  EXPECT_EQ(bezier.size(), 101);
  EXPECT_NEAR(c[3] + c[4] / 3 + c[5] / 9, 40, 0.01);
  for (const MkPoint p : points)
    for (const MkCurve* curve : {&spline, &parabola}) {
      float nearest = 1e9f;
      for (const MkPoint at : *curve) nearest = std::min(nearest, std::hypot(at.x - p.x, at.y - p.y));
      EXPECT_LT(nearest, 0.6f);
    }
  const MkPoint one[3] = {{5, 5}, {5, 5}, {9, 9}};
  EXPECT_EQ(MK_BuildParabolaCurve3(nullptr, one, &parabola, nullptr), kErrorBadPoints);
  EXPECT_EQ(MK_BuildSplineCurve(nullptr, one, 3, &spline), kOk);
}

TEST(MakeupCurves, Roots) {
  float roots[3];
  ASSERT_EQ(MK_SolveCubic(1, 0, -1, 0, roots), 3);
  EXPECT_NEAR(roots[0], 1, 0.02);
  EXPECT_NEAR(roots[1], -1, 0.02);
  EXPECT_NEAR(roots[2], 0, 0.02);
  ASSERT_EQ(MK_SolveCubic(0, 1, -3, 2, roots), 2);
  EXPECT_NEAR(roots[0], 1, 0.01);
  EXPECT_NEAR(roots[1], 2, 0.01);
  ASSERT_EQ(MK_SolveCubic(1, 0, 0, -27, roots), 1);
  EXPECT_NEAR(roots[0], 3, 0.01);
  EXPECT_EQ(MK_SolveCubic(0, 0, 0, 1, roots), 0);
  ASSERT_EQ(MK_SolveCubicNewton(1, -6, 11, -6, 2.9f, roots), 3);
  EXPECT_NEAR(roots[0], 3, 1e-4);
  EXPECT_NEAR(roots[1], 1, 0.01);
  EXPECT_NEAR(roots[2], 2, 0.01);
}

TEST(MakeupTransforms, TurnAndComeBack) {
  const MkFixedTransform quarter = {0x10000, 0, 0x20000, 0x8000};
  const kit::Point there = MK_TransformPoint(30, 7, quarter),
                   back = MK_InverseTransformPoint(there.x, there.y, quarter);
  EXPECT_EQ(there.x, 14);
  EXPECT_EQ(there.y, -60);
  EXPECT_EQ(back.x, 30);
  EXPECT_EQ(back.y, 7);
  for (const auto& [width, height] : {std::pair{20, 10}, {10, 20}}) {
    OwnedPlane plane(nullptr, width, height), turned;
    BK_PlaneFill(plane.get(), 200);
    ASSERT_EQ(MK_RotatePlane(nullptr, plane.get(), {0x10000, 0, 0x10000, 0x10000}, &turned), kOk);
    EXPECT_EQ(turned->width, height);
    EXPECT_EQ(turned->height, width);
    int64_t sum = 0;
    for (int64_t y = 0; y < width; ++y)
      for (int64_t x = 0; x < height; ++x) sum += turned->data[y * turned->pitch + x] != 0;
    EXPECT_GT(sum, 120);
  }
}

TEST(MakeupTransforms, LumaBesideTheIris) {
  Sheet sheet(MK_FMT_NV21, 0x508080);
  const MkRect rect = {4, 2, 8, 6};
  OwnedMask iris(nullptr, &rect);
  for (int64_t i = 0; i < 16; ++i) iris->data[i] = i % 4 == 1 || i % 4 == 2 ? 255 : 0;
  const MkMask irises[2] = {*iris, *iris};
  EXPECT_EQ(MK_MeanEyeLuma(&sheet.image, irises, {}), 80);
  Sheet grey(MK_FMT_GREY, 0x508080);
  EXPECT_EQ(MK_MeanEyeLuma(&grey.image, irises, {}), 200);
}

}  // namespace
