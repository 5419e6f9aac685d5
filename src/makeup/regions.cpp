// Eyes and mouth as polygons through the landmarks.
#include "makeup/regions.h"

#include <algorithm>

#include "face/landmarks.h"
#include "kit/image.h"
#include "kit/mask.h"
#include "pixels/formats.h"
#include "platform/saturate.h"

namespace {

using namespace face::landmarks;

// The face that MK_SetFaceLandmarks loaded last on this thread, and its masks.
struct LoadedFace {
  BK_Point points[kLandmarks];
  MemBlock<uint8_t> pixels[3];
};
thread_local LoadedFace loaded;

Result DrawOutline(int slot, Run outline, MkMask* out) {
  const BK_Point* const points = loaded.points + outline.first;
  MkRect rect = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
  for (int i = 0; i < outline.count; ++i) {
    rect = {std::min(rect.left, points[i].x), std::min(rect.top, points[i].y), std::max(rect.right, points[i].x + 1),
            std::max(rect.bottom, points[i].y + 1)};
  }
  BK_Plane plane = {};
  plane.width = int64_t{rect.right} - rect.left;
  plane.height = int64_t{rect.bottom} - rect.top;
  plane.pitch = BK_Align4(plane.width);
  loaded.pixels[slot] = MemBlock<uint8_t>::Zeroed(nullptr, plane.pitch * plane.height);
  plane.data = loaded.pixels[slot].get();
  if (plane.data == nullptr) return kErrorNoMemory;
  BK_Point moved[kOuterLips.count];
  for (int i = 0; i < outline.count; ++i) moved[i] = {points[i].x - rect.left, points[i].y - rect.top};
  *out = {plane.data, plane.pitch, rect};
  return BK_FillPolygonMask(nullptr, &plane, moved, outline.count, 255);
}

}  // namespace

Result MK_SetFaceLandmarks(MakeupContext*, const float (*points)[2], int64_t count) {
  if (points == nullptr) return kErrorInvalidArgument;
  if (count != kLandmarks) return kErrorBadPoint;
  for (int i = 0; i < kLandmarks; ++i) {
    loaded.points[i] = {SaturatingTruncate<int32_t>(points[i][0]), SaturatingTruncate<int32_t>(points[i][1])};
  }
  return kOk;
}
Result MK_GetEyeMasks(MakeupContext*, MkMask* first, MkMask* second) {
  const Result result = DrawOutline(0, kEye1, first);
  return result != kOk ? result : DrawOutline(1, kEye2, second);
}
Result MK_GetMouthMask(MakeupContext*, MkMask* mouth) { return DrawOutline(2, kOuterLips, mouth); }
Result MK_GetMouthInnerMask(MakeupContext*, MkMask*) { return kErrorNotThere; }
Result MK_GetBrowCurves(MakeupContext*, MkCurve*, MkCurve*) { return kErrorNotThere; }
Result MK_MeasureFaceRegion(MakeupContext*, const MkImage*, int64_t*) { return kErrorNotThere; }
MkImage MK_ToInternalImage(const ImageDesc* image) {
  MkImage renumbered = *image;
  if (const pixels::Layout* layout = pixels::LayoutOfMakeup(image->format)) renumbered.format = layout->mk_image;
  return renumbered;
}
Result MK_SetTemplate(MkTemplate*, const MakeupTemplate*) { return kErrorNotThere; }
