// Lines along the lids with colours of their own.
#pragma once

#include "makeup/context.h"

namespace eyes {

// Plane 0 of the template holds 255 - alpha, plane 1 blue, green and red. The skin takes the template's hue, keeps its
// own light and shadow, and becomes more vivid. Only packed 4:2:2 frames are drawn on, all others keep their pixels.
// `strength`: 0 to 256; above 128 full ink goes beyond its colour.
Result DrawColouredLine(MakeupContext* context, const MkImage& frame, const MkTemplate& shape,
                        const MkCoordMap (&maps)[2], int64_t strength);

}  // namespace eyes
