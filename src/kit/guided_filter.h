// Guided filters: smoothing that keeps the edges of a guide. Coefficients are found at 1/s of the size and used at full
// size. Source and destination may be the same pixels.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

// Grey pictures of one size. Used to make soft masks follow the picture's edges. Too small a picture for the radius:
// 0, nothing done.
Result BK_GuidedFilter(TMemHandle memory, const BK_Image* guide, const BK_Image* in, BK_Image* out, int32_t radius,
                       int32_t s, float eps);
// Mixed with the input: level 100 is the filter alone.
Result BK_GuidedFilterBlend(TMemHandle memory, const BK_Image* guide, const BK_Image* in, BK_Image* out, int32_t radius,
                            int32_t s, float eps, int32_t level);
Result BK_GuidedFilterBuffers(TMemHandle memory, const BK_Buffer* guide, const BK_Buffer* in, BK_Buffer* out,
                              int32_t radius, int32_t s, float eps, int32_t level);

// Skin smoothing's own. s is 1, 2 or 4, radius 1 to 127, level 0 to 100; the mask weakens the effect.
Result BK_FastGuidedFilterB(TMemHandle memory, const BK_Buffer* guide, const BK_Plane* mask, const BK_Buffer* in,
                            BK_Buffer* out, int64_t radius, int64_t s, int64_t level, float eps);
// Explains plane I by itself and a second plane P, weighted by W, and blends into D.
Result BK_FastGuidedFilterA(TMemHandle memory, const BK_Plane* i, const BK_Plane* p, const BK_Plane* w, BK_Plane* d,
                            int64_t radius, int64_t s, int64_t level, float eps);

// A recursive bilateral filter along rows and columns, in place, on 8-bit buffers. Lambda is its strength, sigma the
// difference (1 is the full range) up to which it smooths: 0.6 with 0.92, or 0.5 with 0.6.
Result BK_RecursiveEdgeFilter(TMemHandle memory, BK_ThreadPool* pool, BK_Buffer* plane, float lambda, float sigma);
