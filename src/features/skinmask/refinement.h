// Graph cuts that let a mask end at the picture's edges.
#pragma once

#include "features/skinmask/colour_model.h"

namespace skinmask {

// Turns a soft mask into 255 and 0. `outside` tells how far each pixel lies outside the face's figures; it draws to the
// background. On failure the mask stays: kSkinMaskFlatFrame when it holds no skin, kSkinMaskTooLarge.
Result CutSoftMask(TMemHandle memory, const FacePicture& picture, const int32_t* outside, BK_Plane* mask);

// ln of a whole number, from a table; 0 below 2.
float LogOf(int64_t value);

}  // namespace skinmask
