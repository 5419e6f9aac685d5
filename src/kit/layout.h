// The kit's pictures in the words of pixels/.
#pragma once

#include "kit/image.h"
#include "pixels/view.h"

namespace kit {

// Of a picture's format: a BK_PixelFormat, or one of three codes of the makeup engine. Null for others.
const pixels::Layout* LayoutOf(uint32_t format);
// The picture's planes, whatever form its header has.
pixels::View PixelsOf(const BK_Image& image);

}  // namespace kit
