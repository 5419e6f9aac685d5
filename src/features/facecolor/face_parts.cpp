// The parts of a face that the analysis looks at.
#include "features/facecolor/analysis.h"
#include "kit/fast_math.h"
#include "kit/mask.h"
#include "kit/shapes.h"

namespace facecolor {
namespace {

using namespace face::landmarks;

constexpr uint8_t kOutlineKey = 128;
constexpr int kMaxCorners = 19;

void Fill(BK_Plane* plane, const kit::Point* corners, int64_t count, uint8_t value, Clamp clamp) {
  kit::Point points[kMaxCorners];
  for (int64_t i = 0; i < count; ++i) {
    points[i] = {corners[i].x, corners[i].y};
    if (clamp == Clamp::kNo) continue;
    points[i].x = static_cast<int32_t>(std::clamp<int64_t>(points[i].x, 0, plane->width - 1));
    points[i].y = static_cast<int32_t>(std::clamp<int64_t>(points[i].y, 0, plane->height - 1));
  }
  BK_FillPolygon(plane->data, plane->pitch, plane->width, plane->height, points, count, value, kOutlineKey);
}

// Clears `mask` outside the polygon through the jaw line and a disc between its ends.
Result KeepInside(TMemHandle memory, const kit::Point jaw[19], float disc, Clamp clamp, BK_Plane* mask) {
  OwnedPlane inside(memory, mask->width, mask->height);
  if (!inside) return kErrorNoMemory;
  BK_PlaneFill(inside.get(), 0);
  Fill(inside.get(), jaw, 19, 255, clamp);
  const kit::Point across = jaw[0] - jaw[18], centre = Middle(jaw[0], jaw[18]);
  const float dx = static_cast<float>(across.x), dy = static_cast<float>(across.y);
  const int64_t radius = static_cast<int64_t>(BK_FastSqrt(dx * dx + dy * dy) * disc);
  BK_FillDisc(inside->data, inside->pitch, inside->width, inside->height, {centre.x, centre.y}, radius, 255);
  marks::ClearWhereZero(*inside, mask);
  return kOk;
}

// The upper lid moves up by the eye's height, the lower one down by less.
void CutEye(const FacePoints& p, Run eye, int outer_corner, BK_Plane* mask) {
  constexpr int kDivisors[12] = {2, 1, 1, 1, 1, 1, 2, 2, 4, 6, 4, 2};
  kit::Point corners[12];
  for (int i = 0; i < eye.count; ++i) {
    const int point = eye[i], other = i % 6 == 0 ? eye[6 - i] : eye.Across(i);
    corners[i] = Beyond(p[point], p[other], point == outer_corner ? 8 : kDivisors[i]);
  }
  Fill(mask, corners, eye.count, 0, Clamp::kYes);
}

void CutNoseAndMouth(const FacePoints& p, BK_Plane* mask) {
  const kit::Point side1 = Beyond(p[kNoseSide1], p[kNoseSide2], 2), side2 = Beyond(p[kNoseSide2], p[kNoseSide1], 2);
  const kit::Point foot1 = Beyond(p[kNoseFoot1], p[kNoseSide2], 4), foot2 = Beyond(p[kNoseFoot2], p[kNoseSide1], 4);
  FillPolygon(mask, {p[kNoseRoot1], p[kNoseBridge1], side1, side2, p[kNoseBridge2], p[kNoseRoot2]}, 0);
  FillPolygon(
      mask,
      {side1, foot1, Beyond(p[kNostril1], p[kNoseWing2], 2), Beyond(p[kNostril2], p[kNoseWing1], 2), foot2, side2}, 0);
  const auto below = [&](int i) { return Beyond(p[kOuterLips.Across(i)], p[kOuterLips[i]], 8); };
  FillPolygon(mask,
              {foot1, Beyond(p[kMouthLeft], p[kMouthRight], 24), below(1), below(2), below(3), below(4), below(5),
               Beyond(p[kMouthRight], p[kMouthLeft], 24), foot2},
              0);
}

}  // namespace

void FillPolygon(BK_Plane* plane, std::initializer_list<kit::Point> corners, uint8_t value, Clamp clamp) {
  Fill(plane, corners.begin(), static_cast<int64_t>(corners.size()), value, clamp);
}

Result FaceColor_JawRegionMask(TMemHandle memory, const FacePoints& points, bool wide_forehead, BK_Plane* mask) {
  return KeepInside(memory, points.at, wide_forehead ? 0.5f : 0.375f, Clamp::kNo, mask);
}

Result FaceColor_BareSkinMask(TMemHandle memory, const FacePoints& points, BK_Plane* mask) {
  constexpr int kLast = In95(kJaw2);
  kit::Point jaw[kLast + 1];
  for (int i = 0; i <= kLast; ++i) {
    const bool end = i < 2 || i > kLast - 2;
    jaw[i] = end ? points.at[i] : points.at[i] - (points.at[i] - points.at[kLast - i]) / 12;
  }
  TRY(KeepInside(memory, jaw, 0.5f, Clamp::kYes, mask));
  const FacePoints& p = points;
  FillPolygon(mask, {p[kBrow1Inner], p[kNoseRoot1], p[kNoseRoot2], p[kBrow2Inner]}, 0);
  CutNoseAndMouth(p, mask);
  CutEye(p, kEye1, kEye1Outer, mask);
  CutEye(p, kEye2, kEye2Outer, mask);
  // The brows, down to the eyes.
  FillPolygon(mask,
              {Beyond(p[kBrow1Outer], p[kBrow1Inner], 2), Beyond(p[kEye1Outer], p[kEye1Inner], 8),
               Beyond(p[kEye1Inner], p[kEye1Outer], 8), Beyond(p[kBrow1Inner], p[kBrow1Outer], 2),
               p[kBrow1Top] + (p[kBrow1Top] - p[kBrow1Bottom]) * 2},
              0);
  FillPolygon(mask,
              {Beyond(p[kBrow2Inner], p[kBrow2Outer], 2), Beyond(p[kEye2Inner], p[kEye2Outer], 8),
               Beyond(p[kEye2Outer], p[kEye2Inner], 8), Beyond(p[kBrow2Outer], p[kBrow2Inner], 2),
               p[kBrow2Top] + (p[kBrow2Top] - p[kBrow2Bottom]) * 2},
              0);
  return kOk;
}

void GradeRegions(const FacePoints& p, const BK_Plane& marks, BK_Plane* labels, int64_t levels[5]) {
  const kit::Point brows = Middle(p[kBrow1Inner], p[kBrow2Inner]), below_nose = Middle(p[kNostril1], p[kNostril2]);
  FillPolygon(labels, {p[kJaw1], brows + (brows - p[kChin]) / 2, p[kJaw2]}, 16);
  FillPolygon(labels, {p[kNoseRoot1], p[kNoseWing1], below_nose, p[kNoseWing2], p[kNoseRoot2]}, 32);
  FillPolygon(labels, {p[kJaw1], p[kNoseRoot1], p[kMouthLeft], p[kJaw1 + 10]}, 96);
  FillPolygon(labels, {p[kNoseRoot2], p[kMouthRight], p[kJaw2 - 10], p[kJaw2]}, 160);
  FillPolygon(labels, {p[kJaw1 + 10], below_nose, p[kJaw2 - 10], p[kChin]}, 224);
  int64_t counts[256] = {};
  for (int64_t y = 0; y < marks.height; ++y) {
    const uint8_t* mark = marks.data + y * marks.pitch;
    const uint8_t* label = labels->data + y * labels->pitch;
    for (int64_t x = 0; x < marks.width; ++x) counts[label[x]] += mark[x] == 90;
  }
  constexpr uint8_t kLabels[5] = {16, 32, 96, 160, 224};
  for (int i = 0; i < 5; ++i) {
    const int64_t count = counts[kLabels[i]];
    levels[i] = (count > 12) + (count > 24) + (count > 60) + (count > 100);
  }
}

}  // namespace facecolor
