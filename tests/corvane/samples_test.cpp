#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "stage.h"

namespace {

struct Samples {
  uint16_t positions[256][2] = {};
  uint32_t colours[256] = {};
  BK_SampleList list = {positions, colours, 0};

  Samples() = default;
  explicit Samples(const std::vector<uint32_t>& from) {
    std::copy(from.begin(), from.end(), colours);
    list.count = static_cast<int64_t>(from.size());
  }
};

TEST(SkinSamples, AreCollectedOnSkinOnly) {
  DrawnPicture picture(512, 1024);
  picture.AddFace(0, 512, 1);
  Stage stage(picture);
  const int32_t face[4] = {121, 642, 391, 905}, sky[4] = {0, 0, 100, 60};
  Samples samples;
  ASSERT_EQ(BK_CollectSkinSamples(stage.frame.get(), face, &samples.list, 2), 0);
  EXPECT_GT(samples.list.count, 40);
  uint32_t skin;
  BK_RgbToYuv(DrawnPicture::kSkin, &skin);
  const uint32_t colour = BK_RepresentativeColour(nullptr, samples.colours, samples.list.count);
  EXPECT_NEAR(static_cast<int>(colour >> 16), static_cast<int>(skin >> 16), 2);
  EXPECT_NEAR(static_cast<int>(colour & 255), static_cast<int>(skin & 255), 3);
  EXPECT_EQ(BK_CollectSkinSamples(stage.frame.get(), sky, &samples.list, 2), kErrorNoSkinSample);
  EXPECT_EQ(samples.list.count, 0);
}

TEST(SkinSamples, OutliersGo) {
  const uint32_t skin = 0x8C6F96;
  Samples alike(std::vector<uint32_t>(10, skin)), one({skin}), mixed({skin, 0xF56F96, 0x8CFF96, skin, 0x8C6FFF, skin});
  ASSERT_EQ(BK_TrimSampleOutliers(nullptr, skin, &alike.list, 0), 0);
  EXPECT_EQ(alike.list.count, 9);
  ASSERT_EQ(BK_TrimSampleOutliers(nullptr, skin, &one.list, 0), 0);
  EXPECT_EQ(one.list.count, 1);
  // Sorted: three of skin, the bright one (344), then far ones, of which the last is cut; the bright one stays.
  ASSERT_EQ(BK_TrimSampleOutliers(nullptr, skin, &mixed.list, 0), 0);
  EXPECT_EQ(mixed.list.count, 5);
  EXPECT_EQ(mixed.colours[3], 0xF56F96u);
  EXPECT_EQ(BK_RepresentativeColour(nullptr, std::vector<uint32_t>{100 << 16, 200 << 16}.data(), 2) >> 16, 200u);
}

TEST(FaceMask, KeepsWhatTouchesTheMiddle) {
  OwnedPlane mask(nullptr, 74, 110), kept(nullptr, 74, 110);
  BK_PlaneFill(mask.get(), 0);
  const auto block = [&](int x0, int y0, int x1, int y1, int value) {
    for (int y = y0; y < y1; ++y) std::memset(mask->data + y * mask->pitch + x0, value, static_cast<size_t>(x1 - x0));
  };
  block(30, 65, 60, 105, 200);  // the face
  block(66, 75, 72, 85, 200);   // near, but apart
  block(40, 75, 44, 79, 14);    // too weak
  const int32_t face[4] = {30, 65, 60, 105}, thin[4] = {44, 65, 46, 105};
  ASSERT_EQ(BK_KeepFaceConnectedMask(nullptr, mask.get(), kept.get(), face), 0);
  const std::vector<uint8_t> bytes = BytesOf(*kept);
  EXPECT_EQ(std::accumulate(bytes.begin(), bytes.end(), 0) / 200, 30 * 40 - 16);
  EXPECT_EQ(kept->rect.left, 30);
  EXPECT_EQ(kept->rect.right, 60);
  EXPECT_EQ(BK_KeepFaceConnectedMask(nullptr, mask.get(), kept.get(), thin), 0);
  const int32_t elsewhere[4] = {0, 0, 20, 20};
  EXPECT_EQ(BK_KeepFaceConnectedMask(nullptr, mask.get(), kept.get(), elsewhere), kErrorNoRegion);
}

TEST(FaceColourMask, GrowsOverTheFace) {
  DrawnPicture picture(640, 512);
  picture.AddFace(64, 0, 1);
  picture.AddFace(-120, 300, 0.4, 0x2040FF);  // without skin colour, half outside
  Stage stage(picture, kKitNv21, 0);
  OwnedPlane mask = stage.FullMask(4);
  BK_FacePoints95 points[2] = {};
  BK_ToFacePoints95(stage.landmarks[0].points, &points[0]);
  points[0].count = 95;
  const CorvaneFaceInput faces = stage.Faces();
  ASSERT_EQ(BK_SkinMaskFromFaceColour(nullptr, stage.frame.get(), faces.rects, 2, nullptr, points, 4, 4, mask.get()),
            0);
  EXPECT_GT(ValueAt(*mask, stage, 0, 117, 4), 200);
  EXPECT_EQ(mask->data[0], 0);
  EXPECT_EQ(
      BK_SkinMaskFromFaceColour(nullptr, stage.frame.get(), faces.rects + 1, 1, nullptr, nullptr, 4, 4, mask.get()),
      kErrorNoSkinSample);
}

constexpr kit::Point kTriangle[3] = {{0, 0}, {1, 0}, {0, 1}};

TEST(BrowWarp, MovesAndTurnsATemplate) {
  std::vector<uint8_t> pixels(400 * 150);
  for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 7 / 3);
  BK_Plane plane = {pixels.data(), 400, 400, 150, {}};
  const MkMask source = BK_PlaneToRegion(&plane);
  const kit::Point moved[3] = {{3, 5}, {4, 5}, {3, 6}}, turned[3] = {{3, 5}, {3, 6}, {2, 5}};
  const kit::Point line[3] = {{0, 0}, {1, 1}, {2, 2}};
  MkMask out = {};
  for (const bool quarter : {true, false}) {
    ASSERT_EQ(BK_AffineWarpRegion(nullptr, &source, kTriangle, quarter ? turned : moved, &out), 0);
    EXPECT_EQ(out.rect.left, quarter ? -148 : 2);
    EXPECT_EQ(out.rect.top, 4);
    EXPECT_EQ(out.rect.right, quarter ? 4 : 404);
    EXPECT_EQ(out.rect.bottom, quarter ? 406 : 156);
    for (int y = out.rect.top; y < out.rect.bottom; ++y) {
      for (int x = out.rect.left; x < out.rect.right; ++x) {
        const int sx = std::clamp(quarter ? y - 5 : x - 3, 0, 399), sy = std::clamp(quarter ? 3 - x : y - 5, 0, 149);
        ASSERT_EQ(out.data[(y - out.rect.top) * out.pitch + x - out.rect.left],
                  pixels[static_cast<size_t>(sy * 400 + sx)])
            << x << " " << y;
      }
    }
    BK_BrowPlaneFree(nullptr, &out);
  }
  EXPECT_EQ(BK_AffineWarpRegion(nullptr, &source, line, moved, &out), kErrorInvalidArgument);
  EXPECT_EQ(BK_AffineWarpRegion(nullptr, &source, kTriangle, line, &out), kErrorInvalidArgument);
  EXPECT_EQ(out.data, nullptr);

  std::vector<uint8_t> mirrored(pixels.size());
  BK_Plane mirror = {mirrored.data(), 400, 400, 150, {}};
  ASSERT_EQ(BK_PlaneMirrorCopy(&plane, &mirror), 0);
  EXPECT_EQ(mirrored[400], pixels[799]);
  EXPECT_EQ(mirrored[799], pixels[400]);
}

}  // namespace
