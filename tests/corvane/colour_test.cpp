/*
 * Checks measured skin colour, face brightness and tone curve tables against pictures whose
 * colours are known beforehand. A DrawnPicture receives faces or single pixels, and a Stage turns
 * it into a frame with landmarks and a context. The Corvane_ calls take that context and run after
 * Prepare has succeeded, while the BK_ calls run here with a null context. Colours are compared as
 * packed values whose brightness sits in bits 16 to 23.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "corvane/face_tools.h"
#include "stage.h"

namespace {

// The largest difference in a single channel, not a sum; bits above 23 are ignored. For 0x806E94
// and 0x8C6F96 the channels differ by 2, 1 and 12, so the result is 12.
int Distance(uint32_t a, uint32_t b) {
  int distance = 0;
  for (int shift = 0; shift < 24; shift += 8) {
    // Both channels become int before the subtraction, since an unsigned difference would wrap
    // instead of going negative.
    distance = std::max(distance, std::abs(static_cast<int>(a >> shift & 255) - static_cast<int>(b >> shift & 255)));
  }
  return distance;
}

TEST(SkinColour, IsThatOfTheLargestFace) {
  for (const uint32_t format : {kKitNv21, kKitNv12, kKitI420, kKitYuyv}) {
    DrawnPicture picture(1028, 2048);
    picture.AddFace(80, 200, 1, 0xF0C8B0);
    // Twice the scale and another colour, so an answer taken from the first face would miss the
    // expected value.
    picture.AddFace(0, 1000, 2, 0xC08868);
    Stage stage(picture, format, kCorvaneFaceless);
    uint32_t expected, colour = 0, histogram[256];
    BK_RgbToYuv(0xC08868, &expected);
    ASSERT_EQ(stage.Prepare(), 0);
    ASSERT_EQ(Corvane_EstimateSkinColour(stage.context, stage.frame.get(), &colour, histogram), 0);
    EXPECT_LE(Distance(colour, expected), 12) << std::hex << colour << " " << expected;
    EXPECT_GT(histogram[expected >> 16], 1000u);
    // Without lips, brows and eyes it is the skin and nothing else.
    ASSERT_EQ(Corvane_SkinToneColour(stage.context, stage.frame.get(), &colour), 0);
    EXPECT_LE(Distance(colour, expected), 1) << std::hex << colour << " " << expected;
  }
}

// Half of it may lie in a shadow, where the mask is less sure. Only the least sure fifth does not count.
TEST(SkinColour, IsMeasuredOnFourFifthsOfTheFace) {
  Stage stage(OneFace());
  BK_FacePoints95 points;
  BK_ToFacePoints95(stage.landmarks[0].points, &points);
  OwnedPlane mask = stage.FullMask(2);
  for (int64_t y = 0; y < mask->height; ++y)
    std::fill_n(mask->data + y * mask->pitch + 140, 116, static_cast<uint8_t>(y < 160 ? 200 : 90));
  ASSERT_EQ(corvane::BK_FaceSkinRegion(nullptr, points.points, 2, {}, mask.get()), 0);
  const auto at = [&](int x, int y) { return mask->data[y * mask->pitch + x]; };
  EXPECT_EQ(at(150, 170), 0);
  EXPECT_EQ(at(128, 155), 0);  // the mouth
  for (const bool second : {false, true}) {
    // Mirrors a column about 128, so 85 becomes 171, which lies in the half weakened to 200.
    const auto side = [second](int x) { return second ? 256 - x : x; };
    EXPECT_EQ(at(side(85), 120), 255) << second;
    EXPECT_EQ(at(side(72), 120), 0) << second << ", close to the jaw line";
    EXPECT_EQ(at(side(100), 92), 0) << second << ", the eye";
  }

  for (kit::Point& point : points.points) std::swap(point.x, point.y);  // the face lies
  // The earlier call wrote its result into this mask, so it has to be filled again.
  BK_PlaneFill(mask.get(), 255);
  ASSERT_EQ(corvane::BK_FaceSkinRegion(nullptr, points.points, 2, {}, mask.get()), 0);
  // With x and y swapped, the cheek columns 85 and 171 have become rows.
  for (const int y : {85, 171}) EXPECT_EQ(at(120, y), 255) << y;
}

TEST(SkinColour, HasAValueWithoutSkin) {
  uint32_t colour = 0;
  DrawnPicture empty(320, 240);
  Stage stage(empty);
  ASSERT_EQ(stage.Prepare(), 0);
  EXPECT_EQ(Corvane_EstimateSkinColour(stage.context, stage.frame.get(), &colour, nullptr), 0);
  EXPECT_EQ(colour, 0x806E94u);
  EXPECT_EQ(Corvane_SkinToneColour(stage.context, stage.frame.get(), &colour), 0);
  EXPECT_EQ(colour, 0x8C6F96u);

  empty.rects.push_back({-50, -50, 100, 100});
  empty.points.push_back({});
  Stage blue(empty, kKitNv21, 0x10);
  blue.landmarks[0].count = 0;
  ASSERT_EQ(blue.Prepare(), 0);
  // The colour already holds the value expected next, so without this reset a call that wrote
  // nothing would pass.
  colour = 0;
  EXPECT_EQ(Corvane_EstimateSkinColour(blue.context, blue.frame.get(), &colour, nullptr), 0);
  EXPECT_EQ(colour, 0x8C6F96u);
  // The picture is 320 wide, so a rectangle starting at 400 has no pixels in it. Unlike a missing
  // face, this is an error and not a default colour.
  blue.drawn.rects[0] = {400, 0, 500, 100};
  ASSERT_EQ(blue.Prepare(), 0);
  EXPECT_EQ(Corvane_EstimateSkinColour(blue.context, blue.frame.get(), &colour, nullptr), kErrorInvalidArgument);
}

TEST(FaceBrightness, IsMeasuredInsideTheContourOfTheLargestFace) {
  DrawnPicture picture(768, 1280);
  picture.AddFace(0, 0, 0.3, 0x4B2D23);
  picture.AddFace(0, 500, 1.5);
  Stage stage(picture);
  const CorvaneFaceInput faces = stage.Faces();
  uint32_t skin, brightness = 0;
  BK_RgbToYuv(DrawnPicture::kSkin, &skin);
  ASSERT_EQ(BK_EstimateFaceBrightness(nullptr, stage.frame.get(), &faces, &brightness), 0);
  EXPECT_NEAR(brightness, skin >> 16, 8);
  ASSERT_EQ(BK_EstimateFaceBrightness(nullptr, stage.frame.get(), nullptr, &brightness), 0);
  EXPECT_LT(brightness, (skin >> 16) - 20);  // with the blue around it
  EXPECT_EQ(BK_EstimateFaceBrightness(nullptr, nullptr, &faces, &brightness), kErrorInvalidArgument);
}

TEST(ToneCurves, HaveTheirFixedPoints) {
  uint8_t lut[256];
  // Both ends land halfway between the input and 200: (0 + 200) / 2 = 100 and (255 + 200) / 2 =
  // 227 in whole numbers.
  BK_LinearRampLut(200, lut, 128);
  EXPECT_EQ(lut[0], 100);
  EXPECT_EQ(lut[255], 227);
  BK_ToneShiftLut(150, 120, lut, 256);
  EXPECT_EQ(lut[120], 150);
  EXPECT_EQ(lut[20], 30);  // 150 - 1.2 * 100
  EXPECT_EQ(lut[255], 255);
  BK_ToneShiftLut(100, 120, lut, 256);
  // Going down 100 steps from the value 100 at a slope of 1 or more ends at or below zero, and the
  // table must hold 0 there, not a wrapped byte.
  EXPECT_EQ(lut[20], 0);

  int32_t curve[256];
  ASSERT_EQ(BK_CurveLut(nullptr, {0, 0}, {83, 218}, {255, 255}, curve), 0);
  EXPECT_EQ(curve[0], 0);
  // For x that is 83 / 2 + 255 / 4 = 105.25, and for y 218 / 2 + 255 / 4 = 172.75.
  EXPECT_NEAR(curve[105], 173, 1);  // the middle: a quarter, a half and a quarter of the points
  EXPECT_GE(curve[255], 254);
  EXPECT_TRUE(std::is_sorted(curve, curve + 256));
  ASSERT_EQ(BK_CurveLut(nullptr, {100, 50}, {110, 60}, {120, 70}, curve), 0);
  EXPECT_EQ(curve[100], 50);
  EXPECT_EQ(curve[255], curve[121]);  // nothing behind the curve
}

TEST(ToneCurves, SplinesPassThroughTheirPoints) {
  uint8_t lut[256];
  const uint32_t five[5][2] = {{0, 76}, {64, 120}, {128, 222}, {164, 248}, {255, 255}};
  ASSERT_EQ(BK_SplineLut(nullptr, five, 5, lut), 0);
  for (const auto& [x, y] : five) EXPECT_NEAR(lut[x], static_cast<int>(y), 1) << x;
  const uint32_t late[3][2] = {{40, 0}, {128, 128}, {200, 255}};
  ASSERT_EQ(BK_SplineLut(nullptr, late, 3, lut), 0);
  EXPECT_EQ(lut[39], 0);
  // Entries outside the first and last point are 0, even though the curve has just reached 255 at
  // 200.
  EXPECT_EQ(lut[201], 0);
  // Two points share x = 128, which leaves no single value for that entry.
  const uint32_t twice[3][2] = {{0, 0}, {128, 128}, {128, 130}};
  EXPECT_EQ(BK_SplineLut(nullptr, twice, 3, lut), kErrorInvalidArgument);
  EXPECT_EQ(BK_SplineLut(nullptr, five, 2, lut), kErrorInvalidArgument);
}

TEST(ToneCurves, TheHistogramGivesTheBlackPoint) {
  uint8_t lut[256] = {};
  ASSERT_EQ(BK_HistogramToneCurve(nullptr, nullptr, 0, 0, lut, 0, 30), 0);
  EXPECT_EQ(lut[77], 77);
  EXPECT_EQ(lut[255], 255);
  ASSERT_EQ(BK_HistogramToneCurve(nullptr, nullptr, 50, 100, lut, 0, 30), 0);
  EXPECT_EQ(lut[30], 0);
  EXPECT_NEAR(lut[128], 148, 1);
  DrawnPicture picture(100, 100);
  // The first two rows, 2 percent of the pixels, are grey 40 and the rest grey 150. The black
  // point should therefore settle at about 40.
  for (int i = 0; i < 10000; ++i) picture.Set(i % 100, i / 100, i < 200 ? 0x282828 : 0x969696);
  Stage stage(picture);
  ASSERT_EQ(BK_HistogramToneCurve(nullptr, stage.frame.get(), 0, 100, lut, 1, 30), 0);
  EXPECT_EQ(lut[40], 0);
  EXPECT_GT(lut[43], 0);
  EXPECT_NEAR(lut[128], 125, 1);  // where blacks rise far, the middle gives way
  std::fill_n(stage.frame->plane[0], 100 * stage.frame->pitch[0], uint8_t{150});  // fog has no black
  ASSERT_EQ(BK_HistogramToneCurve(nullptr, stage.frame.get(), 0, 100, lut, 1, 30), 0);
  // A black point moved all the way up to the fog at 150 would turn this entry to 0.
  EXPECT_GT(lut[60], 0);
  EXPECT_GT(lut[150], 140);
}

}  // namespace
