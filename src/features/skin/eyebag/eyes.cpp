#include "features/skin/eyebag/eyes.h"

#include <algorithm>

#include "kit/curve.h"
#include "platform/saturate.h"

namespace depouch {

bool EyesOf(const CorvaneContext& context, int64_t face, Eyes* out) {
  const BK_LandmarkSet& set = context.face_landmarks[face];
  if (set.count != kLandmarks || set.points == nullptr) return false;
  const auto at = [&](int i) -> BK_Point {
    return {SaturatingTruncate<int32_t>(set.points[i][0]), SaturatingTruncate<int32_t>(set.points[i][1])};
  };
  *out = {{{true, at(57), at(63), at(66), {at(0), at(2), at(4)}},
           {false, at(69), at(75), at(78), {at(32), at(34), at(36)}}}};
  const int32_t* rect = context.face_rects[face];
  return std::all_of(out->eye, out->eye + 2, [&](const Eye& eye) {
    const auto inside = [&](BK_Point p) {
      return p.x >= rect[0] && p.x <= rect[2] && p.y >= rect[1] && p.y <= rect[3];
    };
    return inside(eye.start) && inside(eye.end);
  });
}

BK_Point TowardsCheek(const Eye& eye, BK_Point p, BK_Point q, double share) {
  const double sign = eye.first ? share : -share;
  return {SaturatingTruncate<int32_t>((q.y - p.y) * sign), SaturatingTruncate<int32_t>((p.x - q.x) * sign)};
}

Outline::Outline(TMemHandle memory, const BK_Image& image)
    : points(memory, 4 * (int64_t{image.width} + image.height) + 64), limits{0, 0, image.width - 1, image.height - 1} {}

void Outline::Add(BK_Point p) {
  if (count < points.size())
    points[count++] = {std::clamp(p.x, 0, std::max(limits.right, 0)), std::clamp(p.y, 0, std::max(limits.bottom, 0))};
}

Result Outline::AddCurve(TMemHandle memory, BK_Point a, BK_Point b, BK_Point c, bool to_the_end) {
  const BK_Point control[3] = {a, b, c};
  BK_PointList samples = {};
  const Result result = BK_SampleQuadCurve3(memory, control, 3, &samples);
  for (int64_t i = 0; i < samples.count; i += 4) Add(samples.points[i]);
  if (to_the_end && samples.count > 0 && (samples.count - 1) % 4 != 0) Add(samples.points[samples.count - 1]);
  BK_FreeCurvePoints(memory, &samples);
  return result;
}

}  // namespace depouch
