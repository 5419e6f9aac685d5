// What the parts of face reshaping hand to each other.
#pragma once

#include <functional>
#include <map>
#include <string>

namespace portrait_ed {

struct Point2f {
  float x, y;
};

// Strengths by key, 1 for a level of 100.
using ParamMap = std::map<std::string, float, std::less<>>;

// Measured when a face is prepared, read by the shape modifiers.
struct FaceMeasures {
  double lastContourClearanceRatio = 0;
  float imageBorderWeights[291] = {};
};

}  // namespace portrait_ed
