// How the bytes of a caller's picture become the planes of a network's input.
#pragma once

#include <cstdint>

namespace nn {

// The low half of a pixel mode names the bytes, the high half the planes wanted of them.
struct Packing {
  uint32_t mode;
  int8_t bytes, planes;
  int8_t byte[4];  // a plane each; for grey from colour: red, green, blue
  bool grey;
};

const Packing* PackingOf(uint32_t mode);  // null: not a mode of packed bytes

// `count` pixels without gaps into planes that start `pitch` values apart.
void UnpackPixels(const Packing& packing, const uint8_t* pixels, int64_t count, float* planes, int64_t pitch);

}  // namespace nn
