// A smooth curve through an ordered run of points: cubic Bezier parts that share slope and bend at their joints. Point
// j of n lies at j / (n - 1). Everything stands on the stack; for the whole net of an evaluation see bspline.h.
#pragma once

#include <algorithm>

#include "portrait_ed/spline/bspline.h"

namespace portrait_ed {

template <int kDim>
class CurveThrough {
 public:
  static constexpr int kCapacity = 64;

  // `points`: `count` (2 to kCapacity) times kDim floats.
  CurveThrough(const float* points, int count) : parts_(count - 1) {
    float solved[kCapacity * kDim];
    solveTridiagonal(points, count, kDim, solved);
    bezierControls(solved, count, kDim, controls_);
  }

  // `u` from 0 to 1.
  void evaluate(float u, float out[kDim]) const {
    const float place = u * parts_;
    const int part = std::clamp(int(place), 0, parts_ - 1);
    const float t = place - part, s = 1 - t;
    const float* c = controls_ + part * 4 * kDim;
    for (int i = 0; i < kDim; ++i) {
      const float a = s * c[i] + t * c[i + kDim], b = s * c[i + kDim] + t * c[i + 2 * kDim],
                  d = s * c[i + 2 * kDim] + t * c[i + 3 * kDim];
      out[i] = s * (s * a + t * b) + t * (s * b + t * d);
    }
  }

 private:
  int parts_;
  float controls_[4 * (kCapacity - 1) * kDim];
};

}  // namespace portrait_ed
