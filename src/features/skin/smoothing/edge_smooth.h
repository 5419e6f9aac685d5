// Edge-preserving smoothing of one 8-bit plane: flat areas move to their local mean, edges and texture stay.
//
// `weight` (may be null) holds a strength for every pixel, 255 is full; it may have any size. `radius` is that of the
// window at full size, `factor` how much smaller the filter may work. Level 0 to 100; 0 writes nothing. For `eps` and
// the gain types see edge_rows.h. The destination may be the source.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "kit/thread_pool.h"

Result SkinSoften_EdgeSmooth(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* weight, const BK_Plane* source,
                             BK_Plane* destination, int64_t radius, int64_t factor, int32_t level, float eps,
                             int32_t gain_type);
// For video: with a factor above 1 every 2 x 2 pixels share one gain, and source and destination must be the same
// pixels. `keep_factor` 0 lets small radii lower the factor, as above.
Result SkinSoften_EdgeSmoothFast(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* weight, const BK_Plane* source,
                                 BK_Plane* destination, int64_t radius, int64_t factor, int32_t level, float eps,
                                 int32_t gain_type, int64_t keep_factor);
