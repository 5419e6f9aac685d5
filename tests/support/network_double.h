// What stands in for the networks that look at pictures.
#pragma once

#include "nn/gpu/picture_net.h"

// Answers in their place while it lives.
struct NetworkDouble {
  explicit NetworkDouble(nn::PictureNetDouble network) { nn::SetPictureNetDouble(network); }
  ~NetworkDouble() { nn::SetPictureNetDouble(nullptr); }
  NetworkDouble(const NetworkDouble&) = delete;
};

// Sees skin in the picture's left half only.
inline Result MarkLeft(int32_t width, int32_t height, const uint8_t* const*, float* out) {
  for (int64_t i = 0; i < int64_t{width} * height; ++i) {
    out[i + int64_t{width} * height] = i % width < width / 2 ? 1.0f : -1.0f;
  }
  return 0;
}
