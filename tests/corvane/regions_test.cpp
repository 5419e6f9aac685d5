#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "corvane/eye_band.h"
#include "corvane/landmark_masks.h"
#include "corvane/marks.h"
#include "face/landmarks.h"
#include "kit/support.h"
#include "stage.h"
#include "support/network_double.h"
#include "support/same.h"

namespace {

using face::landmarks::kJaw1;

using CutRegion = Result (*)(CorvaneContext*, const BK_Image*, BK_Plane*, int64_t, const int64_t*);
Result Eyes(CorvaneContext* context, const BK_Image*, BK_Plane* mask, int64_t k, const int64_t* levels) {
  return Corvane_EyeRegionMask(context, mask, k, levels);
}
Result Mouth(CorvaneContext* context, const BK_Image*, BK_Plane* mask, int64_t k, const int64_t* levels) {
  return Corvane_MouthRegionMask(context, mask, k, levels);
}

struct Cut {
  const char* name;
  CutRegion cut;
  int x, y;    // the middle of the region on the face's canvas, or of its first part
  int most;    // the most that may be left there
  int scales;  // checked at 1, 2, ... up to this
};
constexpr Cut kCuts[] = {
    {"eyes", Eyes, 201, 182, 40, 8},
    {"mouth", Mouth, 256, 311, 120, 8},
    {"smoothing brows", Corvane_SoftenBrowMask, 202, 144, 120, 4},
    {"tone brows", Corvane_ToneBrowMask, 202, 144, 60, 4},
    {"wings of the nose", Corvane_ExcludeRegionA, 226, 252, 160, 8},
    {"nose", Corvane_ExcludeRegionB, 256, 247, 120, 8},
    {"jaw", Corvane_ExcludeRegionC, 193, 356, 160, 8},
};

DrawnPicture::Ellipse ShadowOfTheNose(double x, double y, double scale) {
  return {x + 226 * scale, y + 252 * scale, 5 * scale, 8 * scale};
}

TEST(CorvaneRegions, AreCutOutOfAMaskAtEveryScale) {
  DrawnPicture picture = OneFace(2);
  for (const int x : {0, 2 * 60}) picture.Fill(ShadowOfTheNose(x, 0, 2), 0xA07050);
  Stage stage(picture);
  ASSERT_EQ(stage.Set(), 0);
  for (const Cut& row : kCuts) {
    for (int64_t k = 1; k <= row.scales; k *= 2) {
      OwnedPlane mask = stage.FullMask(k);
      ASSERT_EQ(row.cut(stage.context, stage.frame.get(), mask.get(), k, nullptr), 0) << row.name << k;
      for (const int x : {row.x, 512 - row.x})
        EXPECT_LE(mask->data[2 * row.y / k * mask->pitch + 2 * x / k], row.most) << row.name << k << " at " << x;
      // The cheek stays: between eye and mouth corner, away from the nose.
      const int64_t x = 2 * 170 / k, y = 2 * 240 / k;
      EXPECT_EQ(mask->data[y * mask->pitch + x], 255) << row.name << k;

      const int64_t off[10] = {};
      OwnedPlane untouched = stage.FullMask(k);
      ASSERT_EQ(row.cut(stage.context, stage.frame.get(), untouched.get(), k, off), 0);
      const std::vector<uint8_t> full(static_cast<size_t>(mask->width * mask->height), 255);
      EXPECT_TRUE(Same(BytesOf(*untouched), full)) << row.name << k;
    }
  }
}

TEST(CorvaneRegions, TheirLumaComesFromEveryLayout) {
  for (const uint32_t format : kit_test::kAllFormats) {
    if (!kit::LayoutOf(format)->yuv) continue;
    kit_test::Picture picture(format, 16, 4);
    OwnedPlane grey(nullptr, 6, 2);
    ASSERT_EQ(corvane::BK_GreyCrop(*picture.get(), {1, 1, 7, 3}, 1, grey.get()), 0) << std::hex << format;
    for (int64_t x = 0; x < 6; ++x)
      EXPECT_EQ(grey->data[x], picture.Pixel(x + 1, 1) >> 16) << std::hex << format << " " << x;
  }
}

// Faces half outside each edge, one too small for the scale, one without points: the good one is treated all the same.
TEST(CorvaneRegions, OneBadFaceDoesNotStopTheOthers) {
  DrawnPicture picture(1200, 1600);
  picture.AddFace(20, 30, 0.05);
  picture.AddFace(-250, 400, 1);
  picture.AddFace(950, 400, 1);
  picture.AddFace(200, -230, 1);
  picture.AddFace(700, 1415, 1);
  picture.AddFace(350, 1070, 1);
  picture.Fill(ShadowOfTheNose(350, 1070, 1), 0xA07050);
  Stage stage(picture);
  stage.landmarks[1].count = 0;
  ASSERT_EQ(stage.Set(), 0);
  constexpr int64_t kLevels[10] = {0, 100, 100, 100, 100, 100};
  for (const Cut& row : kCuts) {
    for (const int64_t k : {1, 4, 8, 32}) {
      OwnedPlane mask = stage.FullMask(k);
      ASSERT_EQ(row.cut(stage.context, stage.frame.get(), mask.get(), k, kLevels), 0) << row.name << k;
      if (k < 8) {
        EXPECT_LT(mask->data[(1070 + row.y) / k * mask->pitch + (350 + row.x) / k], 200) << row.name << k;
      }
    }
  }
}

// All that is found in the stage's picture, at a quarter of its size; colours and brightness are the last.
std::vector<std::vector<uint8_t>> FoundBy(CorvaneContext* context, const Stage& stage, const int64_t* levels) {
  const EngineImage image = EngineViewOf(*stage.frame);
  const CorvaneFaceInput faces = stage.Faces();
  EXPECT_EQ(Corvane_SetInput(context, &image, &faces, nullptr), 0);
  EXPECT_EQ(Corvane_PrepareMasks(context, nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(context->work_scale, 4);
  std::vector<std::vector<uint8_t>> found = {BytesOf(context->skin_mask), BytesOf(context->net_mask),
                                             BytesOf(context->copy_mask)};
  OwnedPlane mask = stage.FullMask(4);
  EXPECT_EQ(Corvane_BuildLevelMask(context, mask.get(), levels), 0);
  found.push_back(BytesOf(*mask));
  for (const Cut& row : kCuts) {
    mask = stage.FullMask(4);
    EXPECT_EQ(row.cut(context, stage.frame.get(), mask.get(), 4, levels), 0) << row.name;
    found.push_back(BytesOf(*mask));
  }
  uint32_t numbers[3] = {};
  int64_t dark = 0;
  EXPECT_EQ(Corvane_EstimateSkinColour(context, stage.frame.get(), &numbers[0], nullptr), 0);
  EXPECT_EQ(Corvane_SkinToneColour(context, stage.frame.get(), &numbers[1]), 0);
  EXPECT_EQ(BK_EstimateFaceBrightness(nullptr, stage.frame.get(), &faces, &numbers[2]), 0);
  EXPECT_EQ(Corvane_MeasureBrightness(context, nullptr, &dark), 0);
  const auto* bytes = reinterpret_cast<const uint8_t*>(numbers);
  found.emplace_back(bytes, bytes + sizeof numbers);
  found.back().push_back(static_cast<uint8_t>(dark));
  return found;
}

// Twins far apart, a dark child, a face that the edge cuts, a large one, and one without landmarks. The network sees
// none of them.
TEST(CorvaneRegions, AreTheSameInAnyOrderAfterAnyPictureAndAnywhere) {
  constexpr int kWidth = 1028, kHeight = 2304, kApartX = 512, kApartY = 1664;
  const NetworkDouble blind([](int32_t width, int32_t height, const uint8_t* const*, float* out) -> Result {
    std::fill_n(out, width * height, 1.0f);
    return 0;
  });
  DrawnPicture group(kWidth, kHeight), other(kWidth, kHeight);
  group.AddFace(30, 84, 0.9, 0xC89678);
  group.AddFace(620, 260, 0.4, 0x6A4530);
  group.AddFace(30 + kApartX, 84 + kApartY, 0.9, 0xC89678);
  group.AddFace(800, 760, 0.8);
  group.AddFace(-40, 860, 1.3, 0xB88058);
  group.AddFace(60, 1800, 0.6);
  for (int i = 0; i < 6; ++i) other.AddFace(150 * i, 330 * i, 0.7);
  DrawnPicture backwards = group;
  std::reverse(backwards.points.begin(), backwards.points.end());
  std::reverse(backwards.rects.begin(), backwards.rects.end());
  constexpr int64_t kLevels[10] = {80, 30, 80, 60, 100, 40}, kBackwards[10] = {40, 100, 60, 80, 30, 80};
  Stage first(group), again(backwards), before(other);
  first.landmarks.back() = again.landmarks.front() = {};
  const auto expected = FoundBy(first.context, first, kLevels);
  FoundBy(before.context, before, kLevels);
  const auto found = FoundBy(before.context, again, kBackwards);
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_TRUE(found[i] == expected[i]) << i;

  for (size_t i = 0; i + 1 < expected.size(); ++i) {
    constexpr int kPitch = kWidth / 4, kApart = kApartY / 4 * kPitch + kApartX / 4;
    int most = 0;
    for (int y = 46; y < 121; ++y)
      for (int x = 20; x < 107; ++x) {
        const uint8_t* twin = &expected[i][static_cast<size_t>(y * kPitch + x)];
        most = std::max(most, std::abs(twin[0] - twin[kApart]));
      }
    EXPECT_LE(most, 16) << i;  // filters work on a coarser grid
  }
}

// The eye that is inside the picture is spared where it is, not where the hidden one would push it.
TEST(CorvaneRegions, AnEyeAtTheEdgeStaysInPlace) {
  DrawnPicture picture(512, 512);
  picture.AddFace(-195, 0, 1);
  Stage stage(picture);
  ASSERT_EQ(stage.Set(), 0);
  OwnedPlane mask = stage.FullMask(1);
  ASSERT_EQ(Corvane_EyeRegionMask(stage.context, mask.get(), 1, nullptr), 0);
  EXPECT_LT(ValueAt(*mask, stage, 0, 121, 1), 40);
  EXPECT_LT(mask->data[182 * mask->pitch + 3], 160);   // the rest of the other eye, at columns 0 to 28
  EXPECT_GT(mask->data[182 * mask->pitch + 60], 240);  // between the eyes
}

TEST(CorvaneRegions, BrowMasksFollowTheHair) {
  Stage stage(OneFace(2));
  ASSERT_EQ(stage.Set(), 0);
  BK_Plane brows[2];
  ASSERT_EQ(Corvane_BrowMasks(stage.context, stage.frame.get(), 2, &brows[0], &brows[1], 0, 100), 0);
  for (int i = 0; i < 2; ++i) {
    const BK_Plane& brow = brows[i];
    ASSERT_NE(brow.data, nullptr);
    const auto& top = kCanonicalFace[i == 0 ? 40 : 50];
    const auto& bottom = kCanonicalFace[i == 0 ? 44 : 54];
    const int64_t x = static_cast<int64_t>((top[0] + bottom[0]) / 2),
                  y = static_cast<int64_t>((top[1] + bottom[1]) / 2);
    const auto at = [&](int64_t px, int64_t py) {
      return brow.data[(py - brow.rect.top) * brow.pitch + px - brow.rect.left];
    };
    EXPECT_GT(at(x, y), 150);
    EXPECT_LT(at(x, y - 18), 20);
    EXPECT_EQ(brow.rect.left % 2, 0);
  }
  BK_PlaneFree(nullptr, &brows[0]);
  BK_PlaneFree(nullptr, &brows[1]);
  brows[0].data = brows[1].data = stage.frame->plane[0];
  EXPECT_EQ(Corvane_BrowMasks(stage.context, stage.frame.get(), 2, &brows[0], &brows[1], 1, 100), 0);
  EXPECT_EQ(brows[0].data, nullptr);
  EXPECT_EQ(brows[1].data, nullptr);
}

TEST(EyeBands, TurnWithTheHead) {
  constexpr kit::Point kEye[3] = {{160, 600}, {190, 612}, {220, 604}};
  constexpr int32_t kWidth = 400, kHeight = 800;
  kit::Point turned[3];
  std::transform(kEye, kEye + 3, turned, [](kit::Point p) -> kit::Point { return {kHeight - p.y, p.x}; });
  constexpr corvane::EyeBandShape kShape = {0.05f, 0.35f, 0.4f};
  const MemBlock<kit::Point> upright = corvane::EyeBandOutline(nullptr, kEye, kWidth, kHeight, false, kShape),
                             lying = corvane::EyeBandOutline(nullptr, turned, kHeight, kWidth, false, kShape);
  ASSERT_GT(upright.size(), 10);
  ASSERT_EQ(upright.size(), lying.size());
  for (int64_t i = 0; i < upright.size(); ++i) {
    EXPECT_NEAR(lying[i].x, kHeight - upright[i].y, 1) << i;
    EXPECT_NEAR(lying[i].y, upright[i].x, 1) << i;
  }
  const OwnedImage frame(nullptr, kKitGrey, kWidth, kHeight);
  corvane::EyeBand band;
  ASSERT_EQ(corvane::CutEyeBand(nullptr, *frame, upright, &band), 0);
  ASSERT_TRUE(band.mask);
  const kit::Rect& at = band.mask->rect;
  EXPECT_EQ(band.mask->data[(626 - at.top) * band.mask->pitch + 190 - at.left], 250);
}

TEST(Marks, AreSoughtOnTheWholeFaceWhereverItIs) {
  OwnedPlane skin(nullptr, 225, 400);
  BK_PlaneFill(skin.get(), 255);
  for (const int32_t left : {0, 250, 500}) {
    for (const int32_t top : {0, 600, 1200}) {
      const int32_t face[4] = {left, top, left + 400, top + 400};
      const marks::Area area = marks::AreaOf(face, 900, 1600, 4);
      // With the forehead: rectangles begin close above the eyes.
      EXPECT_LE(area.box.left, std::max(left - 40, 0)) << left << ", " << top;
      EXPECT_LE(area.box.top, std::max(top - 40, 0)) << left << ", " << top;
      EXPECT_GE(area.box.right, std::min(face[2] + 40, 900)) << left << ", " << top;
      EXPECT_GE(area.box.bottom, std::min(face[3] + 40, 1600)) << left << ", " << top;
      EXPECT_GE(std::min(area.width, area.height), 300) << left << ", " << top;
      OwnedPlane sampled(nullptr, area.width, area.height);
      ASSERT_EQ(marks::SampleSkin(nullptr, *skin, area, 4, sampled.get()), 0);
      const std::vector<uint8_t> full(static_cast<size_t>(area.width * area.height), 255);
      EXPECT_TRUE(Same(BytesOf(*sampled), full)) << left << ", " << top;
    }
  }
}

TEST(Marks, StandOutFromTheSkinAround) {
  constexpr struct {
    uint8_t skin, mark;
    int contrast;
  } kCases[] = {{150, 110, 128 - 40}, {240, 20, 0}, {15, 250, 255}};  // no mark stands out by more than a byte holds
  for (const auto& one : kCases) {
    OwnedPlane luma(nullptr, 40, 90), skin(nullptr, 40, 90), contrast(nullptr, 40, 90);
    BK_PlaneFill(luma.get(), one.skin);
    BK_PlaneFill(skin.get(), 255);
    luma->data[80 * luma->pitch + 20] = one.mark;
    ASSERT_EQ(marks::LocalContrast(nullptr, *luma, *skin, contrast.get()), 0);
    EXPECT_NEAR(contrast->data[80 * contrast->pitch + 20], one.contrast, 1);
    EXPECT_NEAR(contrast->data[78 * contrast->pitch + 20], 128, 2);
  }
}

TEST(CorvaneLevels, TheLargestBecomes100) {
  const int64_t levels[2] = {50, 25}, none[2] = {0, 0};
  int64_t out[2] = {7, 7};
  EXPECT_EQ(BK_NormalizeLevels(levels, out, 2), 50);
  EXPECT_EQ(out[0], 100);
  EXPECT_EQ(out[1], 50);
  EXPECT_EQ(BK_NormalizeLevels(none, out, 2), 0);
  EXPECT_EQ(out[0], 0);
  EXPECT_EQ(BK_AnyLevelPositive(levels, 2), 1);
  EXPECT_EQ(BK_AnyLevelPositive(none, 2), 0);
  EXPECT_EQ(BK_AnyLevelPositive(nullptr, 2), 0);
}

TEST(CorvaneLevels, EveryFaceHasItsOwn) {
  DrawnPicture picture(1032, 2048);
  picture.AddFace(500, 888, 1);
  picture.AddFace(0, 888, 0.5);
  picture.AddFace(492, 1187, 0.5);  // the child, before the first one's shoulder
  picture.AddFace(0, 1144, 0.5);    // another, below the second one
  Stage stage(picture, kKitNv21, kCorvaneFaceless);
  ASSERT_EQ(stage.Prepare(), 0);
  const int64_t k = stage.context->work_scale;
  OwnedPlane mask = stage.FullMask(k);

  const int64_t none[10] = {}, all[10] = {40, 40, 40, 40}, parents[10] = {80, 80, 0, 0};
  ASSERT_EQ(Corvane_BuildLevelMask(stage.context, mask.get(), none), 0);
  EXPECT_EQ(mask->data[0], 255);  // left as it was
  ASSERT_EQ(Corvane_BuildLevelMask(stage.context, mask.get(), all), 0);
  const BK_Plane& skin = stage.context->skin_mask;
  for (int64_t i = 0; i < skin.width; ++i) {
    const int64_t y = 3 * skin.height / 4;
    ASSERT_EQ(mask->data[y * mask->pitch + i], (skin.data[y * skin.pitch + i] * 102 + 128) >> 8);
  }
  ASSERT_EQ(Corvane_BuildLevelMask(stage.context, mask.get(), parents), 0);
  for (const size_t face : {2, 3}) EXPECT_EQ(ValueAt(*mask, stage, face, 117, k), 0) << face;
  for (const size_t face : {0, 1}) EXPECT_GT(ValueAt(*mask, stage, face, 117, k), 190) << face;
  EXPECT_GT(ValueAt(*mask, stage, 0, kJaw1 + 12, k), 100);  // nearer to the child's middle than to its own
  OwnedPlane other(nullptr, 10, 10);
  EXPECT_EQ(Corvane_BuildLevelMask(stage.context, other.get(), all), kErrorInvalidArgument);
}

}  // namespace
