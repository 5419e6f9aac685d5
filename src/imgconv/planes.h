// Plane functions: they know pitches, row pairs and chroma rows, and drive the row functions.
#pragma once

#include <cstdint>

#include "imgconv/formats.h"
#include "imgconv/pairs.h"

namespace imgconv {

// Converts a whole picture or a stripe of one that starts on an even row. The pictures fit the pair and each other.
// 4: no memory for a scratch row (0x805 only).
int32_t ConvertRows(const Pair& pair, const ImageDesc& source, const ImageDesc& destination, uint8_t alpha);

// Between 0x802 and 0x805, which keeps a quarter of its chroma. Source and destination may be the same buffer.
int32_t CVT_QuarterChroma(const ImageDesc& source, const ImageDesc& destination);

}  // namespace imgconv
