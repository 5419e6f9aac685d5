// A table for each channel of a YUV frame, applied under a soft mask.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

struct SkinToneYuvTables {
  uint8_t y[256], u[256], v[256];

  SkinToneYuvTables() {
    for (int i = 0; i < 256; ++i) y[i] = u[i] = v[i] = static_cast<uint8_t>(i);
  }
};

namespace skin_tone {

// `mask` may have any size; null is the whole frame. Packed 4:2:2 and all 4:2:0 formats. Where the mask is 255, a 256th
// of the old value stays.
Result ApplyYuvTables(TMemHandle memory, BK_ThreadPool* pool, const SkinToneYuvTables& tables, const BK_Plane* mask,
                      const BK_Image& frame);

}  // namespace skin_tone
