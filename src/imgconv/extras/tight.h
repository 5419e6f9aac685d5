// Pictures in one buffer, without gaps between rows and planes. Nothing in the library calls these.
// 0; -1 a null buffer; -2 a side too small.
#pragma once

#include <cstdint>

namespace imgconv {

// Exchanges the outer two bytes of three a pixel: B, G, R and R, G, B. Any side of 1 or more.
int32_t SwapTightRgb(const uint8_t* source, uint8_t* destination, int64_t width, int64_t height);
// Packed 4:2:2, bytes Y, U, Y, V, to planes Y, U, V of 4:2:0 with the upper row's chroma. Sides of 2 or more, as below.
int32_t TightYuyvToI420(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height);
// Planes Y, U, V of 4:2:0 to Y and pairs U, V.
int32_t TightI420ToNv12(const uint8_t* source, uint8_t* destination, int64_t width, int64_t height);

}  // namespace imgconv
