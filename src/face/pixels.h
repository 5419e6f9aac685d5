// The pictures that the face modules read.
#pragma once

#include "pixels/view.h"

namespace face {

enum class PixelKind : uint8_t { kNone, kBgr, kYuv, kGrey, kGrey16 };

// No layout for a format that is not read here, a missing plane, or a picture without a whole chroma sample.
pixels::View LookAt(const ImageDesc& picture);
PixelKind KindOf(const pixels::View& view);

}  // namespace face
