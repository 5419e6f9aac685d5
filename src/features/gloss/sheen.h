// Sheen in the shape of a material: it shows where the skin under it is bright and has little colour of its own.
#pragma once

#include "features/gloss/regions.h"

namespace gloss {

// `plane` comes as the material on the canvas. The level, 0 to 100, decides how much of the brightest part stays.
Result SkinGloss_BuildSheenPlane(TMemHandle memory, const pixels::View& picture, const Canvas& canvas, uint32_t level,
                                 BK_Plane* plane);

}  // namespace gloss
