// What the host device's kernels see of its images and weights.
#pragma once

#include <cassert>
#include <cstdint>

#include "nn/gpu/device/device.h"

namespace nngpu {

// Halves. Rows start every `pitch` values, a multiple of the longest vector, so that whole vectors may be written; and
// before the first row and behind the last one lies kHostSlack more, so that they may be read from any column on.
struct HostImage {
  uint16_t* data;
  int64_t pitch, slicePitch;
  Extent extent;
};
constexpr int64_t kHostPitch = 32, kHostSlack = 256;

// Floats that are exact halves. The rows' ends may be read over by a vector.
struct HostWeights {
  const float* data;
  int64_t length;
};

struct HostArguments {
  HostImage a, b, out;
  HostWeights w;
  const float *u, *v;
  int32_t p[14];
  float f[3];
};

// Runs one row of work items: `columns` values of row and slice.
using HostProgram = void (*)(const HostArguments&, int32_t columns, int32_t row, int32_t slice);
HostProgram FindHostProgram(Program program);

inline void CheckRead([[maybe_unused]] const HostImage& image, [[maybe_unused]] int column, [[maybe_unused]] int row,
                      [[maybe_unused]] int slice) {
  assert(row >= 0 && row < image.extent.rows && slice >= 0 && slice < image.extent.slices &&
         column >= -kHostSlack / 2 && column < image.pitch + kHostSlack / 2);
}
inline void CheckWrite([[maybe_unused]] const HostImage& image, [[maybe_unused]] int column, [[maybe_unused]] int row,
                       [[maybe_unused]] int slice, [[maybe_unused]] int step) {
  assert(row >= 0 && row < image.extent.rows && slice >= 0 && slice < image.extent.slices && column >= 0 &&
         column + step <= image.pitch);
}

}  // namespace nngpu
