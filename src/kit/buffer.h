// Whole buffers: copy, fill, convert, blend, and channels taken out of a picture and put back.
#pragma once

#include "kit/image.h"

// Both must have the same element code and size.
Result BK_CopyBuffer(const BK_Buffer* source, BK_Buffer* destination);
// Sets every byte.
Result BK_FillBuffer(BK_Buffer* buffer, uint8_t value);
// Bytes to 0 ... 1 or back. Back, values above 1 wrap around. Other pairs of codes: 0, nothing done.
Result BK_ConvertBufferU8F32(const BK_Buffer* source, BK_Buffer* destination);
// (a * m + b * (256 - m)) / 256, rounded, with m the mask's value: `a` at full strength keeps a 256th of `b`.
Result BK_BlendBuffersByMask(const BK_Buffer* a, const BK_Plane* mask, const BK_Buffer* b, BK_Buffer* destination);

// Lightens dark parts most: black and white stay. `mask` may be null and of any size. Strength 0 to 100.
Result BK_BrightenByCurve(TMemHandle memory, const BK_Plane* mask, BK_Image* image, int64_t strength);

namespace kit {

// Rows and columns at the edges that an exchange leaves alone. Mind the order.
struct Margins {
  int32_t left, right, top, bottom;
};

}  // namespace kit

// Luma out of a picture (direction 0) or into it (1). Out of 4:2:0 pictures `grey` becomes a view; for kKitYuv and
// kKitYuyv it must have pixels of its own. Into the picture: only rows inside the margins; all columns.
Result BK_ExchangeLuma(BK_Image* image, BK_Image* grey, int64_t direction, const kit::Margins* margins);
// Chroma out of a picture (0) or into it (1), for 4:2:0 and kKitYuyv. The buffers have half the width and height;
// two chroma rows of kKitYuyv become one, their mean, and one becomes two.
Result BK_ExchangeChroma(BK_Image* image, BK_Buffer* u, BK_Buffer* v, int64_t direction, const kit::Margins* margins);
// Bytes 0, 1 and 2 of every pixel of a picture with three bytes a pixel.
Result BK_SplitChannels(const BK_Image* image, BK_Buffer* first, BK_Buffer* second, BK_Buffer* third);
