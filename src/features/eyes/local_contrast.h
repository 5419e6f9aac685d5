// Local contrast: what hair, lashes and the rim of an iris are seen by.
#pragma once

#include "kit/image.h"

namespace eyes {

// Moves every pixel away from the mean around it, by strength * weight / 65536 of the difference. A pixel of `weight`
// covers `scale` (1 or 2) pixels of `luma` each way. `radius`: of the window for the mean; smaller in small planes.
Result RaiseLocalContrast(TMemHandle memory, const BK_Plane& weight, int32_t scale, int32_t strength, int64_t radius,
                          BK_Plane* luma);

}  // namespace eyes
