// Resizes the byte pictures that networks are given. Fixed point with weights of 1/2048, pixel centres at halves; the
// networks were trained on exactly this rounding, so no other resizer takes its place.
#pragma once

#include <cstdint>

namespace nn {

// Pixels of 1, 3 or 4 bytes, rows without gaps. `work` holds ResizeWorkBytes(channels, toWidth) bytes, 8-byte aligned.
int64_t ResizeWorkBytes(int32_t channels, int32_t toWidth);
void ResizeBytes(const uint8_t* from, int32_t channels, int32_t width, int32_t height, uint8_t* to, int32_t toWidth,
                 int32_t toHeight, void* work);

}  // namespace nn
