// Eyes and mouth as polygons through the landmarks.
#include "makeup/regions.h"

#include <algorithm>

#include "kit/image.h"
#include "kit/mask.h"
#include "platform/saturate.h"

namespace {

// The face that MK_SetFaceLandmarks loaded last on this thread, and its masks.
struct LoadedFace {
  BK_Point points[122];
  MemBlock<uint8_t> pixels[3];
};
thread_local LoadedFace face;

Result DrawOutline(int slot, int first, MkMask* out) {
  const BK_Point* const points = face.points + first;
  MkRect rect = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
  for (int i = 0; i < 12; ++i) {
    rect = {std::min(rect.left, points[i].x), std::min(rect.top, points[i].y), std::max(rect.right, points[i].x + 1),
            std::max(rect.bottom, points[i].y + 1)};
  }
  BK_Plane plane = {};
  plane.width = int64_t{rect.right} - rect.left;
  plane.height = int64_t{rect.bottom} - rect.top;
  plane.pitch = BK_Align4(plane.width);
  face.pixels[slot] = MemBlock<uint8_t>::Zeroed(nullptr, plane.pitch * plane.height);
  plane.data = face.pixels[slot].get();
  if (plane.data == nullptr) return kErrorNoMemory;
  BK_Point moved[12];
  for (int i = 0; i < 12; ++i) moved[i] = {points[i].x - rect.left, points[i].y - rect.top};
  *out = {plane.data, plane.pitch, rect};
  return BK_FillPolygonMask(nullptr, &plane, moved, 12, 255);
}

}  // namespace

Result MK_SetFaceLandmarks(MakeupContext*, const float (*points)[2], int64_t count) {
  if (points == nullptr) return kErrorInvalidArgument;
  if (count != 122) return kErrorBadPoint;
  for (int i = 0; i < 122; ++i) {
    face.points[i] = {SaturatingTruncate<int32_t>(points[i][0]), SaturatingTruncate<int32_t>(points[i][1])};
  }
  return 0;
}
Result MK_GetEyeMasks(MakeupContext*, MkMask* first, MkMask* second) {
  const Result result = DrawOutline(0, 57, first);
  return result != 0 ? result : DrawOutline(1, 69, second);
}
Result MK_GetMouthMask(MakeupContext*, MkMask* mouth) { return DrawOutline(2, 93, mouth); }
