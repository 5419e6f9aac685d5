#include "features/skin/eyebag/eyes.h"

#include <algorithm>

#include "corvane/landmark_masks.h"
#include "face/landmarks.h"
#include "platform/saturate.h"

namespace depouch {

bool EyesOf(const CorvaneContext& context, int64_t face, Eyes* out) {
  const kit::LandmarkSet& set = context.face_landmarks[face];
  if (set.count != kLandmarks || set.points == nullptr) return false;
  const auto at = [&](int i) -> kit::Point {
    return {SaturatingTruncate<int32_t>(set.points[i][0]), SaturatingTruncate<int32_t>(set.points[i][1])};
  };
  using namespace face::landmarks;
  *out = {};
  const auto add = [&](bool first, int start, int end, int lid, int jaw) {
    if (corvane::OutOfSight(set.points, {start, end, lid})) return;
    out->eye[out->count++] = {first, at(start), at(end), at(lid), {at(jaw), at(jaw + 2), at(jaw + 4)}};
  };
  add(true, kEye1Outer, kEye1Inner, kEye1Bottom, kJaw1);
  add(false, kEye2Inner, kEye2Outer, kEye2Bottom, kJaw2 - 4);
  const int32_t* rect = context.face_rects[face];
  // Rectangles begin close above the eyes: the upper one of a tilted face reaches out a little.
  const int64_t margin = (int64_t{rect[2]} - rect[0]) / 8;
  const auto inside = [&](kit::Point p) {
    return p.x >= rect[0] - margin && p.x <= rect[2] + margin && p.y >= rect[1] - margin && p.y <= rect[3] + margin;
  };
  return out->count > 0 &&
         std::all_of(out->begin(), out->end(), [&](const Eye& eye) { return inside(eye.start) && inside(eye.end); });
}

}  // namespace depouch
