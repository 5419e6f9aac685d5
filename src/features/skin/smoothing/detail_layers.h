// What photo smoothing does to luma besides smoothing it: fine detail put back, and a bright copy that guides the last
// filter. `luma` is changed in place where there is no `out`.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

// Lifts what edge-preserving smoothing would take away, more in bright areas. `weight` may be null and of any size.
// Level 0 to 100.
Result SkinSoften_EnhanceDetail(TMemHandle memory, const BK_Plane* weight, BK_Plane* luma, int64_t radius,
                                int64_t level);
// A brightened copy with its details lifted. `out` has the luma's size. `mask` (may be null, any size) is weakened
// where the luma is dark.
Result SkinSoften_BrightLayer(TMemHandle memory, const BK_Plane* luma, BK_Plane* mask, BK_Plane* out, int64_t radius,
                              int64_t level);

// What details are measured against.
enum SkinSoftenDetailBase : int32_t {
  kDetailsOverMean = 0,
  kDetailsOverEdges = 1,        // an edge-preserving mean
  kDetailsOfEdgesOverMean = 2,  // the finest are left out
};
// Adds up to 10 levels of the source's details to `destination`, which has its size and may be the same pixels: bright
// ones by `brighter` per cent, dark ones by `darker`, doubled nearly. `mask` may be null and of any size.
Result SkinSoften_SmoothBuffer(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* mask, const BK_Plane* source,
                               BK_Plane* destination, int64_t radius, int64_t brighter, int64_t darker, int32_t base);
// A mask, of any size, that is high where `luma` is bright.
Result SkinSoften_CurveMask(TMemHandle memory, const BK_Plane* luma, BK_Plane* out);

// Smooths along the edges of `guide`, where `mask` (of any size) is skin.
Result SkinSoften_GuidedSmoothLuma(TMemHandle memory, const BK_Plane* guide, const BK_Plane* mask, BK_Plane* luma,
                                   int64_t radius, int64_t level);
