// Reductions that average every source pixel under a destination pixel, but for the source's first row and column. The
// destination is smaller in both directions. Nothing in the library calls these.
//
// 0; -1 a null picture or plane; -2 a format or size that is refused; -201 no memory.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

int32_t RSZ_DownscaleAreaSemiPlanar(const ImageDesc* source, const ImageDesc* destination);  // 0x802, to an even width
int32_t RSZ_DownscaleAreaPlane(const ImageDesc* source, const ImageDesc* destination);       // one byte per pixel
int32_t RSZ_DownscaleArea32(const ImageDesc* source, const ImageDesc* destination);  // 4 bytes a pixel; the last gets 0

// To exactly a sixteenth each way, from a fixed grid of samples in each block. Semi-planar, mode 1.
int32_t RSZ_Decimate16SemiPlanar(const ImageDesc* source, const ImageDesc* destination, int32_t mode);
