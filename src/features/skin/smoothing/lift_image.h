// Lifts what is darker than its surroundings, at two scales: whole parts of the face and single blotches.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

// Grey or kKitBgr pictures, in place, under a mask of their size. `strength`, the face's brightness, shapes the
// curves: dark faces are lifted from darker tones on. Level 0 to 100.
Result SkinSoften_GuidedSmoothImage(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane& mask, const BK_Image& image,
                                    int64_t level, int64_t strength);
