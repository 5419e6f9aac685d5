// What the application's model buffer holds: from byte 0 on the weights of the whole-portrait retouch, then three grey
// planes of fine texture for the skin gloss. Either part may be left away from the end.
#pragma once

#include <cstdint>

inline constexpr int64_t kModelWeightBytes = 58494092;
inline constexpr int32_t kModelPlaneWidth = 2448, kModelPlaneHeight = 3264;
inline constexpr int64_t kModelPlaneBytes = int64_t{kModelPlaneWidth} * kModelPlaneHeight;
inline constexpr int kModelPlanes = 3;
