// The map of a face's highlights: how strongly each pixel may shine, 0 to 255, found in the photo itself.
#pragma once

#include "features/gloss/regions.h"

namespace gloss {

// `map` comes as the skin and becomes the highlights.
Result SkinGloss_ShapeHighlights(TMemHandle memory, const pixels::View& picture, const Canvas& canvas, BK_Plane* map);

// One round of it for one area: gives the area the curve that its own brightness asks for, and takes it out of `keep`,
// where the face's last curve works.
Result SkinGloss_ToneRegion(TMemHandle memory, const Patch& area, BK_Plane* map, BK_Plane* keep);

}  // namespace gloss
