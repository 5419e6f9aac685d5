// The kit's pictures in the words of pixels/.
#pragma once

#include "kit/image.h"
#include "pixels/view.h"

namespace kit {

using pixels::Component;
using pixels::Layout;
using Pixels = pixels::View;
using pixels::ByteOf;
using pixels::LoadRow;
using pixels::ReadPixel;
using pixels::RowBytes;
using pixels::Rows;
using pixels::StoreRow;
using pixels::WritePixel;

// Of a picture's format: a BK_PixelFormat, or one of three codes of the makeup engine. Null for others.
const Layout* LayoutOf(uint32_t format);
// The picture's planes, whatever form its header has.
Pixels PixelsOf(const BK_Image& image);

}  // namespace kit
