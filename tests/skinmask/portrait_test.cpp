#include "portrait.h"

#ifdef BELVISTA_PHOTOS

#include <gtest/gtest.h>

#include <random>

#include "requests.h"
#include "source_dir.h"

namespace {

constexpr int kSide = 512;

Mask SkinOf(const FacePhoto& photo, bool with_points) {
  const OwnedImage frame = FrameOf(photo.picture.bgr, photo.picture.width, photo.picture.height);
  const SkinMaskImage image = ImageOf(*frame);
  FaceRequest request;
  request.Add(photo.rect, photo.roll, with_points ? &photo.points : nullptr);
  const SkinContext context;
  Mask mask(kSide, kSide);
  SkinMaskPlane plane = mask.Plane();
  EXPECT_EQ(SkinMask_ProcessImage(context, &image, request.get(), &plane), 0);
  return mask;
}

// Common pixels by all pixels, after turning `turned` back.
double Overlap(const Mask& upright, const Mask& turned, int quarters = 0) {
  int common = 0, all = 0;
  for (int y = 0; y < kSide; ++y) {
    for (int x = 0; x < kSide; ++x) {
      int u = x, v = y;
      for (int i = 0; i < quarters; ++i) std::swap(u, v), v = kSide - 1 - v;
      const bool a = upright.At(x, y) >= 128, b = turned.At(u, v) >= 128;
      common += a && b;
      all += a || b;
    }
  }
  return static_cast<double>(common) / all;
}

class PortraitSkin : public testing::TestWithParam<bool> {};

TEST_P(PortraitSkin, IsTheSameHoweverTheHeadIsHeld) {
  const bool points = GetParam();
  const FacePhoto portrait = Portrait();
  const Mask upright = SkinOf(portrait, points);
  EXPECT_NEAR(upright.Count(), points ? 10400 : 8800, 400);
  for (int quarters = 1; quarters < 4; ++quarters) {
    EXPECT_GE(Overlap(upright, SkinOf(portrait.Turned(quarters), points), quarters), points ? 0.90 : 0.87) << quarters;
  }
  EXPECT_GE(Overlap(upright, SkinOf(portrait.Enlarged(4), points)), 0.93);
  for (const int tilt : {15, 30, 45, 60}) {
    const int count = SkinOf(portrait.Tilted(tilt), points).Count();
    EXPECT_GE(count, points ? 9300 : 8300) << tilt;
    EXPECT_LE(count, points ? 11200 : 9200) << tilt;
  }
}

// By the network that ships, whichever it is.
TEST(SegmentedPortrait, IsTheSameHoweverTheHeadIsHeld) {
  const FacePhoto portrait = Portrait();
  SkinSegHandle* network = nullptr;
  ASSERT_EQ(SkinMask_SegCreate(nullptr, &network), 0);
  Mask upright(kSide, kSide);
  for (int quarters = 0; quarters < 4; ++quarters) {
    const FacePhoto turned = portrait.Turned(quarters);
    const OwnedImage frame = FrameOf(turned.picture.bgr, kSide, kSide);
    const ImageDesc image = BK_ImageToExternalDesc(frame.get());
    Mask mask(kSide, kSide);
    const ImageDesc grey = {BELVISTA_GREY, kSide, kSide, 0, {mask.pixels.data()}, {kSide}};
    EngineFaceList faces = {};
    faces.roll[0] = turned.roll;
    ASSERT_EQ(SkinMask_SegProcess(network, &image, &grey, &faces), 0);
    if (quarters == 0) upright = mask;
    EXPECT_GE(Overlap(upright, mask, quarters), 0.97) << quarters;
  }
  SkinMask_SegRelease(network);
  Picture outlined;  // by hand, without eyes and mouth
  ASSERT_EQ("", ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/skin.png", &outlined));
  int face = 0, skin = 0;
  for (int y = 115; y < 170; ++y) {
    for (int x = 195; x < 255; ++x) {
      if (*outlined.at(x, y) > 127) ++face, skin += upright.At(x, y) >= 128;
    }
  }
  EXPECT_GE(skin, 0.95 * face);
}

// Faces cut off by the frame leave regions and figures of every kind at its edges.
TEST(CroppedPortraitSkin, SurvivesSlow) {
  const FacePhoto portrait = Portrait();
  const SkinContext context;
  std::mt19937 random(5);
  const auto pick = [&random](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
  for (int i = 0; i < 400; ++i) {
    const int left = pick(80, 250), top = pick(20, 160), width = pick(2, 200) & ~1, height = pick(2, 200) & ~1;
    const FacePhoto crop = portrait.Cropped(left, top, width, height).Turned(pick(0, 3));
    const OwnedImage frame = FrameOf(crop.picture.bgr, crop.picture.width, crop.picture.height);
    const SkinMaskImage image = ImageOf(*frame);
    FaceRequest request;
    request.Add(crop.rect, crop.roll, i % 2 == 0 ? &crop.points : nullptr);
    const int scale = pick(1, 2);
    Mask mask(frame->width / scale, frame->height / scale);
    SkinMaskPlane plane = mask.Plane();
    const Result result = SkinMask_ProcessImage(context, &image, request.get(), &plane);
    EXPECT_TRUE(result == 0 || mask.Count() == 0) << result;
  }
}

INSTANTIATE_TEST_SUITE_P(Landmarks, PortraitSkin, testing::Bool(), testing::PrintToStringParamName());

}  // namespace

#endif
