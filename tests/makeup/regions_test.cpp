// Eyes, mouth and brows of one face as masks and curves, and what the context keeps of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "face/landmarks.h"
#include "kit/mask.h"
#include "makeup/outlines.h"
#include "tests/makeup/stage.h"
#include "tests/skinmask/portrait.h"
#include "tools/common/drawn_face.h"

namespace {

using namespace face::landmarks;

std::vector<uint8_t> Copy(const MkMask& mask) {
  return {mask.data, mask.data + mask.pitch * (mask.rect.bottom - mask.rect.top)};
}

#ifdef BELVISTA_PHOTOS
int64_t CountFull(const MkMask& mask) {
  const std::vector<uint8_t> bytes = Copy(mask);
  return std::count_if(bytes.begin(), bytes.end(), [](uint8_t value) { return value > 127; });
}

TEST(MakeupRegions, LieOnThePortraitsEyesAndMouth) {
  FacePhoto photo = Portrait().Enlarged(4);
  for (auto& point : photo.points) point = {point[0] + 1.5f, point[1] + 1.5f};
  MakeupStage stage(photo.picture.bgr, photo.picture.width, photo.picture.height, photo.points);
  MkMask eyes[2], mouth, opening;
  ASSERT_EQ(MK_GetEyeMasks(stage.context, &eyes[0], &eyes[1]), kOk);
  ASSERT_EQ(MK_GetMouthMask(stage.context, &mouth), kOk);
  ASSERT_EQ(MK_GetMouthInnerMask(stage.context, &opening), kOk);
  const struct {
    const char* name;
    const MkMask& mask;
    MkRect rect;
    int64_t full;
  } rows[] = {{"mouth", mouth, {787, 538, 1003, 641}, 8802},
              {"opening", opening, {798, 545, 991, 619}, 2948},
              {"first eye", eyes[0], {774, 390, 857, 422}, 1490},
              {"second eye", eyes[1], {947, 398, 1033, 431}, 1579}};
  for (const auto& row : rows) {
    const MkRect& rect = row.mask.rect;
    EXPECT_NEAR(rect.left, row.rect.left, 1) << row.name;
    EXPECT_NEAR(rect.top, row.rect.top, 1) << row.name;
    EXPECT_NEAR(rect.right, row.rect.right, 1) << row.name;
    EXPECT_NEAR(rect.bottom, row.rect.bottom, 1) << row.name;
    EXPECT_NEAR(CountFull(row.mask), row.full, 0.02 * row.full) << row.name;
  }
}

TEST(MakeupRegions, MeasureThePortraitsFace) {
  const FacePhoto photo = Portrait();
  for (const uint32_t format : {BK_FMT_NV21, BK_FMT_NV12, BK_FMT_YUYV}) {
    MakeupStage stage(photo.picture.bgr, photo.picture.width, photo.picture.height, photo.points, format);
    int64_t luma = 0;
    ASSERT_EQ(MK_MeasureFaceRegion(stage.context, &stage.context->frame, &luma), kOk);
    EXPECT_NEAR(luma, 178, 1);
  }
}
#endif

}  // namespace
