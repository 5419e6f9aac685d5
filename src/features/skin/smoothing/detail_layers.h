// What photo smoothing does to luma besides smoothing it: fine detail put back, and a bright copy that guides the last
// filter. All work on the caller's thread and change `luma` in place.
#pragma once

#include "kit/image.h"

// Lifts what edge-preserving smoothing would take away, more in bright areas. `weight` may be null and of any size.
// Level 0 to 100.
Result SkinSoften_EnhanceDetail(TMemHandle memory, const BK_Plane* weight, BK_Plane* luma, int64_t radius,
                                int64_t level);
// A brightened copy with its details lifted by up to 10 levels. `out` has the luma's size.
Result SkinSoften_BrightLayer(TMemHandle memory, const BK_Plane* luma, BK_Plane* out, int64_t radius, int64_t level);
// Smooths along the edges of `guide`, where `mask` (of any size) is skin.
Result SkinSoften_GuidedSmoothLuma(TMemHandle memory, const BK_Plane* guide, const BK_Plane* mask, BK_Plane* luma,
                                   int64_t radius, int64_t level);
