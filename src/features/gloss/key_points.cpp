#include "features/gloss/key_points.h"

#include <algorithm>
#include <cmath>

#include "face/landmarks.h"

namespace gloss {
namespace {

using namespace face::landmarks;

struct Face {
  const float (*landmarks)[2];
  Point operator[](int i) const { return {landmarks[i][0], landmarks[i][1]}; }
};

// The point `reach` times as far from `origin` again.
Point Beyond(Point origin, Point point, double reach) { return point + static_cast<float>(reach) * (point - origin); }
Point Towards(Point from, Point to, float part) { return from + part * (to - from); }

template <int n>
void Take(const Face& face, const int (&numbers)[n], Point (&out)[n]) {
  std::transform(numbers, numbers + n, out, [&face](int i) { return face[i]; });
}

// Landmarks end at the brows. How far the forehead goes on follows from the distance between brows and nose.
double ForeheadReach(const Face& face) {
  const Point nose = Middle(face[kNoseWing1], face[kNoseWing2]);
  const Point up = Middle(face[kBrow1Outer], face[kBrow2Outer]) - nose, down = face[kChin] - nose;
  const float above = std::hypot(up.x, up.y), below = std::hypot(down.x, down.y);
  return std::clamp<double>(below > 0 ? above / below : 1, 0.3, 0.7);
}

// Three points along the hairline, from side 1 to side 2.
void Hairline(const Face& face, double sides, double middle, Point out[3]) {
  const Point chin = face[kChin];
  out[0] = Beyond(chin, face[kEye1Bottom], sides);
  out[1] = Beyond(chin, Middle(face[kEye1Inner], face[kEye2Inner]), middle);
  out[2] = Beyond(chin, face[kEye2Bottom], sides);
}

struct Side {
  int jaw_high, jaw_low, nose_bridge, nose_wing, nose_foot, mouth;
};

void Cheek(const Face& face, const Side& side, Point out[6]) {
  const Point wing = face[side.nose_wing];
  const Point below = Towards(face[side.mouth], face[side.jaw_low], 0.25f);
  out[0] = face[side.jaw_high];
  out[1] = Towards(Middle(face[side.jaw_high], wing), face[side.nose_bridge], 0.6f);
  out[2] = wing;
  out[3] = Middle(Middle(wing, below), face[side.nose_foot]);
  out[4] = below;
  out[5] = face[side.jaw_low];
}

// Areas stand well inside what they are named for: light has no outline.
template <int n>
void Shrink(Point (&outline)[n], float part) {
  Point sum = {0, 0};
  for (const Point point : outline) sum = sum + point;
  const Point centre = (1.0f / n) * sum;
  for (Point& point : outline) point = Towards(point, centre, part);
}

}  // namespace

KeyPoints KeyPointsOf(const float (*landmarks)[2]) {
  const Face face = {landmarks};
  KeyPoints out;
  for (int i = 0; i < 19; ++i) out.contour[i] = face[kJaw[2 * i]];
  Take(face, {kBrow1Outer, kBrow1Inner, kBrow2Inner, kBrow2Outer}, out.brows);
  Take(face, {kEye1Outer, kEye1Top, kEye1Inner, kEye1Bottom}, out.eyes[0]);
  Take(face, {kEye2Inner, kEye2Top, kEye2Outer, kEye2Bottom}, out.eyes[1]);
  out.nose[0] = face[kNoseRidge[2]];
  out.nose[1] = Middle(face[kNoseFoot2], face[kNoseWing2]);
  out.nose[2] = face[kNoseBase];
  out.nose[3] = Middle(face[kNoseWing1], face[kNoseFoot1]);
  const double reach = ForeheadReach(face);
  Hairline(face, 0.9 * reach, 1.25 * reach, out.forehead);

  Take(face, {kMouthLeft, kLipPeak1, kUpperLipTop, kLipPeak2, kMouthRight, kOuterLips[8], kOuterLips[10]}, out.lips);
  Take(face,
       {kNoseRoot1, kNoseBridge1, kNoseSide1, kNoseWing1, kNoseFoot1, kNoseBase, kNoseFoot2, kNoseWing2, kNoseSide2,
        kNoseBridge2, kNoseRoot2, kNoseRoot},
       out.nose_outline);
  Cheek(face, {kJaw[2], kJaw[8], kNoseBridge1, kNoseWing1, kNoseFoot1, kMouthLeft}, out.cheeks[0]);
  Cheek(face, {kJaw[34], kJaw[28], kNoseBridge2, kNoseWing2, kNoseFoot2, kMouthRight}, out.cheeks[1]);

  Hairline(face, 1.2 * 0.9 * reach, 1.25 * 1.3 * reach, out.forehead_area);
  Point brows[7];
  Take(face, {kBrow2Outer, kBrow2[2], kBrow2Inner, kNoseRoot, kBrow1Inner, kBrow1[3], kBrow1Outer}, brows);
  brows[3] = Middle(Middle(face[kBrow1Inner], face[kBrow2Inner]), brows[3]);
  std::copy_n(brows, 7, out.forehead_area + 3);
  Take(face,
       {kLowerLipBottom, kOuterLips[8], kOuterLips[7], kJaw[23], kJaw[21], kChin, kJaw[15], kJaw[12], kOuterLips[11],
        kOuterLips[10]},
       out.chin_area);
  for (auto& cheek : out.cheeks) Shrink(cheek, 0.48f);
  Shrink(out.forehead_area, 0.5f);
  Shrink(out.chin_area, 0.48f);
  return out;
}

}  // namespace gloss
