// The cubic spline through points.
#pragma once

#include <cstdint>

#include "kit/geometry.h"
#include "platform/memory.h"
#include "platform/result.h"

namespace kit {

// Each segment starts at a point with a tangent, and its parameter runs from 0 to 1.
class Spline {
 public:
  Spline(TMemHandle memory, int64_t n) : memory_(memory), n_(n), room_(MemBlock<float>::Zeroed(memory, 8 * n)) {}

  // n points, at least 2. The tangents follow from a smooth passage at the inner points.
  Result Fit(const FloatPoint* points);
  FloatPoint At(int64_t i, FloatPoint start, float t) const;  // on segment i, which begins at `start`

 private:
  float* Array(int64_t i) const { return room_.get() + i * n_; }
  float* Chord(int axis) const { return Array(axis); }
  float* Tangent(int axis) const { return Array(2 + axis); }
  float* Ratio() const { return Array(4); }  // each chord's length in relation to the next one's

  TMemHandle memory_;
  int64_t n_;
  MemBlock<float> room_;
};

}  // namespace kit
