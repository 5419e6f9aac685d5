// Bilinear resampling of float planes.
#pragma once

#include "nn/cpu/net.h"

namespace nncpu {

int64_t ResampleWork(int64_t width);  // floats, for an output so wide

// `aligned`: the outermost samples of input and output lie on each other.
void Resample(const Tensor& in, const Tensor& out, bool aligned, float* work);

}  // namespace nncpu
