// Products of one input with many rows of weights, for the fully connected layers.
#pragma once

#include <cstdint>

namespace nncpu {

// out[i] = start[i] (0 without one) + row i of `weights` (c * count values) times the input's c planes of `count`
// values. Eight running sums go through all planes, what is left of each plane is added one by one: this order is
// part of the result.
void DotPlanes(const float* in, int64_t c, int64_t pitch, int64_t count, const float* weights, const float* start,
               float* out, int64_t outputs);

}  // namespace nncpu
