// What the parts of face reshaping hand to each other.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "kit/geometry.h"

namespace portrait_ed {

using Point2f = kit::FloatPoint;

// Strengths by key, 1 for a level of 100.
using ParamMap = std::map<std::string, float, std::less<>>;

// A face's points once it is prepared: see points/dense_points.h.
inline constexpr int kDenseCount = 288;

// Measured when a face is prepared, read by the shape modifiers.
struct FaceMeasures {
  double lastContourClearanceRatio = 0;
  float imageBorderWeights[kDenseCount] = {};
};

}  // namespace portrait_ed
