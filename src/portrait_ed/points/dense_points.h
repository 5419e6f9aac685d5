// A face's 288 points: the 122 landmarks (eyes and brows a little wider than found, lips thinner, a turned face's
// hidden cheek drawn round its nose and mouth), and 166 points built from them, which tie cheeks, chin and forehead to
// the features that move.
//
// data/portrait/landmarks.png and dense-points.png show their numbers. Tables use them, and so does code for built
// points that have no name.
#pragma once

#include "portrait_ed/geometry/measures.h"

namespace portrait_ed {

// Built points, with sides and ways round as in face/landmarks.h.
inline constexpr int kBetweenBrows = 122, kBrowToNose1 = 124, kBrowToNose2 = 125;
inline constexpr Run kNoseFlank1 = {126, 6}, kNoseFlank2 = {132, 6};  // down between ridge and side
inline constexpr Run kAboveLips = {140, 7}, kBelowLips = {147, 5};
inline constexpr Run kCheek1 = {161, 16}, kCheek2 = {183, 16};  // lines of four, the innermost first
inline constexpr Run kInnerChin = {199, 17};                    // beside the jaw's points 10 to 26
inline constexpr Run kRing = {219, 37};                         // round the jaw
inline constexpr Run kForehead = {256, 13}, kForeheadRing = {269, 19};

// `rotation`: the class of classifyRotation.
void denseLandmarks(Point2f out[kDenseCount], const Point2f landmarks[kLandmarks], int rotation);

// Draws the image-left cheek (points 1 to 19) round nose and mouth where a turned head hides it behind them. `original`
// are the landmarks as found, `unit` the mean length of the contour's parts, `yaw` the positive yaw ratio.
void fitTurnedFaceContour(Point2f* points, const Point2f* original, float unit, float yaw, int rotation);

}  // namespace portrait_ed
