// Bicubic resizing: four taps each way, rounded once. Positions start at the first sample, without a half-pixel shift.
// Nothing in the library calls it.
//
// Work area: 32 bytes a destination column. An equal size is a copy and needs none; otherwise every side is 5 or more.
// Results: 0; -1 a null pointer; -2 a work area or a side too small.
#pragma once

#include <cstdint>

int32_t RSZ_ResizePlaneBicubic(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                               int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                               int32_t height, int32_t pitch);

// 4:2:0 with chroma by the nearest sample.
int32_t RSZ_ResizeSemiPlanarBicubic(void* work, int32_t work_size, const uint8_t* source_y, int32_t source_y_pitch,
                                    const uint8_t* source_c, int32_t source_c_pitch, int32_t source_width,
                                    int32_t source_height, uint8_t* y, int32_t y_pitch, uint8_t* c, int32_t c_pitch,
                                    int32_t width, int32_t height);
int32_t RSZ_ResizePlanarBicubic(void* work, int32_t work_size, const uint8_t* source_y, int32_t source_y_pitch,
                                const uint8_t* source_u, int32_t source_u_pitch, const uint8_t* source_v,
                                int32_t source_v_pitch, int32_t source_width, int32_t source_height, uint8_t* y,
                                int32_t y_pitch, uint8_t* u, int32_t u_pitch, uint8_t* v, int32_t v_pitch,
                                int32_t width, int32_t height);

namespace imgconv {

// Weights in 1/1024 of the taps at distance d / 1024 and one sample further.
struct CubicWeights {
  int32_t near, far;
};
CubicWeights CubicWeightsAt(int32_t d);  // d 0 to 1024

}  // namespace imgconv
