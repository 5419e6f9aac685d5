// Semi-planar 4:2:0 pictures turned, mirrored and flipped, and their luma mapped through a table under a mask. Nothing
// in the library calls these. An odd last row or column moves, too; its chroma is that of the pair beside it.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

// Mode 1: a quarter turn clockwise; 3: counter-clockwise; others: a half turn. The destination has the turned size.
// 0; -1 a null picture or plane.
int32_t CVT_RotateSemiPlanar(const ImageDesc* source, ImageDesc* destination, int32_t mode);

// 0x802 only. 0; -1 a null picture or plane; -2 another format.
int32_t CVT_MirrorNv21(const ImageDesc* source, ImageDesc* destination);  // left and right change places
int32_t CVT_FlipNv21(const ImageDesc* source, ImageDesc* destination);    // top and bottom

struct ToneImage {
  int32_t width, height, luma_pitch, chroma_pitch;
  uint8_t* data;  // luma; pairs V, U begin at width x height
};

// In place. Luma goes as far towards table[luma] as the mask says (0 to 255), chroma a few levels towards skin, more so
// with a higher strength. An odd last row or column stays. 0; -1 a null argument.
int32_t CVT_ApplyToneLut(const ToneImage* image, const uint8_t* mask, uint64_t mask_pitch, const uint32_t* table,
                         int64_t strength);
