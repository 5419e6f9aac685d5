// The names of a face's 122 landmarks. data/portrait/landmarks.png shows each with its number.
//
// 1 is the side that lies left in the picture of an upright face, 2 the right one; outer points lie towards the ears,
// inner ones towards the nose. Files that speak of faces say `using namespace face::landmarks`.
#pragma once

namespace face::landmarks {

// Neighbouring points.
struct Run {
  int first, count;
  constexpr int end() const { return first + count; }
  constexpr int operator[](int i) const { return first + i; }
  // Of a closed outline that starts at a corner: the point above or below the i-th one.
  constexpr int Across(int i) const { return first + count - i; }
};

inline constexpr int kLandmarks = 122;
inline constexpr Run kIris1 = {122, 16}, kIris2 = {138, 16};  // rings that some sets of points have besides

// From ear to ear by way of the chin. Its ends lie as high as the eyes; cheeks are so many points from an end.
inline constexpr Run kJaw = {0, 37};
inline constexpr int kJaw1 = 0, kChin = 18, kJaw2 = 36;

// Closed outlines, clockwise: brow 1 and eye 1 start at their outer end, brow 2 and eye 2 at their inner one.
inline constexpr Run kBrow1 = {37, 10}, kBrow2 = {47, 10}, kEye1 = {57, 12}, kEye2 = {69, 12};
inline constexpr int kBrow1Outer = 37, kBrow1Top = 39, kBrow1Inner = 42, kBrow1Bottom = 45;
inline constexpr int kBrow2Inner = 47, kBrow2Top = 50, kBrow2Outer = 52, kBrow2Bottom = 54;
inline constexpr int kEye1Outer = 57, kEye1Top = 60, kEye1Inner = 63, kEye1Bottom = 66;
inline constexpr int kEye2Inner = 69, kEye2Top = 72, kEye2Outer = 75, kEye2Bottom = 78;
inline constexpr int kEye1Middle = 113, kEye2Middle = 114, kPupil1 = 120, kPupil2 = 121;

// Down side 1, below the tip, up side 2; kNostrils from wing to wing.
inline constexpr Run kNose = {81, 12}, kNostrils = {84, 6};
inline constexpr int kNoseRoot1 = 81, kNoseBridge1 = 82, kNoseSide1 = 83, kNoseWing1 = 84, kNoseFoot1 = 85,
                     kNostril1 = 86;
inline constexpr int kNoseRoot2 = 92, kNoseBridge2 = 91, kNoseSide2 = 90, kNoseWing2 = 89, kNoseFoot2 = 88,
                     kNostril2 = 87;
// Down its middle.
inline constexpr Run kNoseRidge = {115, 5};
inline constexpr int kNoseRoot = 115, kNoseTip = 118, kNoseBase = 119;

// Closed outlines, clockwise from the mouth's corner on side 1.
inline constexpr Run kOuterLips = {93, 12}, kInnerLips = {105, 8};
inline constexpr int kMouthLeft = 93, kLipPeak1 = 95, kUpperLipTop = 96, kLipPeak2 = 97, kMouthRight = 99,
                     kLowerLipBottom = 102;
inline constexpr int kInnerMouthLeft = 105, kUpperLipBottom = 107, kInnerMouthRight = 109, kLowerLipTop = 111;

// Where a point stands among the 95 of BK_FacePoints95: every second one of the jaw, then all from the brows to the
// inner lips. Only for these.
constexpr int In95(int point) { return point < kJaw.end() ? point / 2 : point - 18; }
constexpr int From95(int index) { return index <= In95(kJaw2) ? 2 * index : index + 18; }

}  // namespace face::landmarks
