// Half-precision numbers, as images and vectors of the devices hold them.
#pragma once

#include <cstdint>

namespace nngpu {

void FloatsToHalves(const float* from, int64_t count, uint16_t* to);
void HalvesToFloats(const uint16_t* from, int64_t count, float* to);
float RoundToHalf(float value);
// (half(x) - mean) * norm, as a half.
void PrepareHalves(const float* from, int64_t count, float mean, float norm, uint16_t* to);

}  // namespace nngpu
