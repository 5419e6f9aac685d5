// Which pixels of an eye are its white.
#pragma once

#include "kit/image.h"

// What an eye looks like as a whole: means over the pixels whose mask is above 49.
struct EyeMeans {
  int32_t y, u, v;
};

// The weight with which the white of an eye is lifted: high where colours are closer to neutral than in the whole eye,
// never above the mask; lower under a veil of fog or flare. `yuv` (kKitYuv), `mask` and `weight` have one size.
Result EyeBright_EyeWhiteWeight(TMemHandle memory, const BK_Image& yuv, const BK_Plane& mask, const EyeMeans& means,
                                BK_Plane* weight);
