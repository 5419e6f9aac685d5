// The bricks under the masks, each against a plain way of saying the same.
#include <gtest/gtest.h>

#include <algorithm>
#include <bitset>
#include <random>
#include <vector>

#include "kit/mask.h"
#include "requests.h"
#include "skinmask/clean_up.h"
#include "skinmask/face_mask.h"
#include "skinmask/graph_cut.h"
#include "skinmask/refinement.h"
#include "tools/common/drawn_face.h"

namespace {

std::mt19937& Random() {
  static std::mt19937 random(11);
  return random;
}
int Pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(Random()); }

TEST(GraphCut, CostsTheLeastOfAllCuts) {
  constexpr int kWidth = 4, kHeight = 3, kPixels = kWidth * kHeight;
  int all = 0, all_least = 0;
  for (int round = 0; round < 200; ++round) {
    skinmask::SkinFlowGraph cut(nullptr, kWidth, kHeight);
    int skin[kPixels], background[kPixels], right[kPixels] = {}, down[kPixels] = {};
    for (int i = 0; i < kPixels; ++i) {
      const int x = i % kWidth, y = i / kWidth;
      skin[i] = Pick(0, 3) * Pick(0, 9), background[i] = Pick(0, 3) * Pick(0, 9);
      cut.SetForces(x, y, skin[i], background[i]);
      if (x + 1 < kWidth) cut.LinkRight(x, y, right[i] = Pick(0, 12));
      if (y + 1 < kHeight) cut.LinkDown(x, y, down[i] = Pick(0, 12));
    }
    const auto cost = [&](auto&& is_skin) {
      int sum = 0;
      for (int i = 0; i < kPixels; ++i) {
        sum += is_skin(i) ? background[i] : skin[i];
        if (i % kWidth + 1 < kWidth && is_skin(i) != is_skin(i + 1)) sum += right[i];
        if (i + kWidth < kPixels && is_skin(i) != is_skin(i + kWidth)) sum += down[i];
      }
      return sum;
    };
    int least = INT32_MAX;
    for (unsigned choice = 0; choice < 1u << kPixels; ++choice) {
      const std::bitset<kPixels> bits(choice);
      least = std::min(least, cost([&bits](int i) { return bits[static_cast<size_t>(i)]; }));
    }
    ASSERT_EQ(cut.Solve(), least);
    all += cost([&cut](int i) { return cut.IsSkin(i % kWidth, i / kWidth); });
    all_least += least;
  }
  // Pixels that belong to neither side in the end stay where they were last.
  EXPECT_LE(all, 1.02 * all_least);
}

TEST(GraphCut, RefusesLargePicturesAndLeavesTheirMask) {
  for (const int side : {286, 287}) {
    OwnedImage frame(nullptr, kKitYuv, side, side);
    std::fill_n(frame->buffer, frame->pitch[0] * side, uint8_t{100});
    SkinMaskImage image = ImageOf(*frame);
    pixels::View open;
    ASSERT_EQ(skinmask::OpenFrame(&image, skinmask::FormatSet::kFramesAndYuv444, &open), 0);
    const skinmask::FacePicture picture(nullptr, skinmask::Sampler(open, side, side));
    OwnedPlane mask(nullptr, side, side);
    BK_PlaneFill(mask.get(), 200);
    const std::vector<int32_t> outside(static_cast<size_t>(side) * side);
    const Result result = skinmask::SkinMask_GraphCutRefine(nullptr, picture, outside.data(), mask.get());
    EXPECT_EQ(result, side == 286 ? Result(kOk) : kSkinMaskTooLarge);
    EXPECT_EQ(mask->data[0] == 200, side == 287);
  }
}

// Every pixel's region by a flood fill, in the order of their first pixels.
std::vector<int> FloodRegions(const BK_Plane& mask) {
  const int width = static_cast<int>(mask.width), height = static_cast<int>(mask.height);
  std::vector<int> labels(static_cast<size_t>(width) * height, -1);
  int count = 0;
  const auto is_open = [&](int x, int y) {
    return x >= 1 && y >= 1 && x < width && y < height && mask.data[y * mask.pitch + x] != 0 &&
           labels[y * width + x] < 0;
  };
  for (int i = 0; i < width * height; ++i) {
    if (!is_open(i % width, i / width)) continue;
    std::vector<int> todo = {i};
    labels[i] = count;
    while (!todo.empty()) {
      const int at = todo.back();
      todo.pop_back();
      for (int n = 0; n < 9; ++n) {
        const int x = at % width + n % 3 - 1, y = at / width + n / 3 - 1;
        if (is_open(x, y)) labels[y * width + x] = count, todo.push_back(y * width + x);
      }
    }
    ++count;
  }
  return labels;
}

TEST(Regions, AreThoseOfAFloodFill) {
  int most = 0;
  for (int round = 0; round < 60; ++round) {
    const int width = round == 0 ? 120 : Pick(2, 60), height = round == 0 ? 120 : Pick(2, 60);
    const int share = round == 0 ? 8 : Pick(5, 95);  // per cent
    OwnedPlane mask(nullptr, width, height);
    for (int i = 0; i < mask->pitch * height; ++i) mask->data[i] = Pick(0, 99) < share ? 255 : 0;
    skinmask::Regions regions;
    ASSERT_EQ(regions.Find(nullptr, *mask, skinmask::Regions::Kind::kSkin), 0);
    const std::vector<int> expected = FloodRegions(*mask);
    most = std::max(most, static_cast<int>(regions.count()));
    ASSERT_EQ(regions.count(), *std::max_element(expected.begin(), expected.end()) + 1);
    std::vector<skinmask::SkinRegion> boxes(regions.count(), {width, height, -1, -1, 0, 0, 0});
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const int label = expected[y * width + x];
        ASSERT_EQ(regions.At(x, y), label) << x << ", " << y;
        if (label < 0) continue;
        skinmask::SkinRegion& box = boxes[label];
        box = {std::min(box.left, x),
               std::min(box.top, y),
               std::max(box.right, x),
               std::max(box.bottom, y),
               box.area + (x < width - 1 && y < height - 1),
               0,
               0};
      }
    }
    for (int i = 0; i < regions.count(); ++i) {
      const skinmask::SkinRegion& r = regions[i];
      ASSERT_EQ(std::tie(r.left, r.top, r.right, r.bottom, r.area),
                std::tie(boxes[i].left, boxes[i].top, boxes[i].right, boxes[i].bottom, boxes[i].area));
      ASSERT_TRUE(r.x >= r.left && r.x <= r.right && r.y >= r.top && r.y <= r.bottom);
    }
  }
  EXPECT_GT(most, 300);
}

TEST(CleanUp, KeepsTheFaceAndItsNeckWithoutHoles) {
  constexpr int kSide = 100;
  const auto draw = [](BK_Plane* mask, int left, int top, int right, int bottom, uint8_t value) {
    for (int y = top; y < bottom; ++y)
      std::fill(mask->data + y * mask->pitch + left, mask->data + y * mask->pitch + right, value);
  };
  for (const int64_t roll : {0, 180}) {
    OwnedPlane mask(nullptr, kSide, kSide);
    BK_PlaneFill(mask.get(), 0);
    const auto place = [roll](int y, int height) { return roll == 0 ? y : kSide - y - height; };
    const auto box = [&](int x, int y, int width, int height, uint8_t value) {
      draw(mask.get(), x, place(y, height), x + width, place(y, height) + height, value);
    };
    box(30, 20, 40, 40, 255);  // the face
    box(45, 35, 5, 3, 0);      // a hole in it
    box(40, 62, 20, 10, 255);  // the neck behind a necklace
    box(5, 70, 12, 12, 255);   // something else
    box(50, 4, 1, 10, 255);    // a strand
    skinmask::SkinMaskFace face = {};
    face.rect = {30, place(20, 40), 70, place(20, 40) + 40};
    face.roll = roll;
    ASSERT_EQ(skinmask::SkinMask_CleanupRegions(nullptr, face, skinmask::KeepRegions::kBelowFace, mask.get()), 0);
    ASSERT_EQ(skinmask::SkinMask_FillEnclosedRegions(nullptr, mask.get()), 0);
    int count = 0;
    for (int i = 0; i < kSide * kSide; ++i) count += mask->data[i] == 255;
    EXPECT_EQ(count, 40 * 40 + 20 * 10) << roll;
  }
}

TEST(FaceRegion, ReachesFromHairToNeck) {
  const kit::Rect face = {200, 100, 320, 250}, region = skinmask::SkinMask_FaceRegion(face, 0, 640, 480, 15);
  EXPECT_EQ(std::tie(region.left, region.top, region.right, region.bottom), std::make_tuple(180, 40, 340, 340));
  const kit::Rect tilted =
      skinmask::SkinMask_FaceRegion(face, 30, 640, 480, 15);  // the chin points down and to the right
  EXPECT_GT(tilted.right - face.right, face.left - tilted.left);
  EXPECT_GT(tilted.bottom - face.bottom, face.top - tilted.top);
}

// Faces are found in blue, green and red too, from eyes to chin, and followed from there.
TEST(FacePicture, MayHoldBlueGreenAndRed) {
  constexpr int kSide = 256;
  DrawnPicture drawn(kSide, kSide);
  drawn.AddFace(0, 0, 0.5);
  for (uint8_t& byte : drawn.bgr) byte = static_cast<uint8_t>(std::clamp(byte + Pick(-4, 4), 0, 255));
  const auto picture_as = [&drawn](skinmask::Colours colours) {
    return skinmask::FacePicture(nullptr, colours, drawn.bgr.data(), 3 * kSide, kSide, kSide);
  };
  const skinmask::FacePicture picture = picture_as(skinmask::Colours::kBgr);
  const auto& [left, top, right, bottom] = drawn.rects[0];
  skinmask::SkinMaskFace face = {};
  face.rect = {left, top, right, bottom};
  // Cheeks and nose are all skin; around the face there is none.
  const kit::Rect middle = {left + (right - left) / 3, top + (bottom - top) / 2, right - (right - left) / 3,
                            top + (bottom - top) * 2 / 3};
  const auto expect_face = [&](const BK_Plane& mask) {
    int inside = 0, covered = 0, spilt = 0;
    for (int y = 0; y < kSide; ++y) {
      for (int x = 0; x < kSide; ++x) {
        const bool skin = mask.data[y * mask.pitch + x] >= 128;
        const bool expected = x >= middle.left && x < middle.right && y >= middle.top && y < middle.bottom;
        inside += expected, covered += expected && skin, spilt += skin && !drawn.skin[0].Contains(x, y);
      }
    }
    EXPECT_GE(covered, 0.97 * inside);
    EXPECT_LE(spilt, 0.03 * inside);
  };
  OwnedPlane mask(nullptr, kSide, kSide), next(nullptr, kSide, kSide);
  ASSERT_EQ(skinmask::SkinMask_ComputeFaceMask(nullptr, picture, face, skinmask::Source::kVideo, mask.get()), 0);
  expect_face(*mask);
  const skinmask::SkinCutModel colours(nullptr, picture, *mask);
  ASSERT_EQ(skinmask::SkinMask_GraphCutBand(nullptr, picture, *mask, colours, next.get()), 0);
  expect_face(*next);

  EXPECT_EQ(skinmask::SkinMask_ComputeFaceMask(nullptr, picture, face, skinmask::Source::kStill, mask.get()),
            kSkinMaskInvalidParameter);
  EXPECT_EQ(skinmask::SkinMask_ComputeFaceMask(nullptr, picture_as(skinmask::Colours::kYuv), face,
                                               skinmask::Source::kVideo, mask.get()),
            kSkinMaskInvalidParameter);
}

}  // namespace
