// The colours of a video frame: a rosy tint, brighter and fairer tones. Works on chroma at a quarter of the frame's
// size and leaves luma alone.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

struct SkinToneVideoParams {
  int32_t brightness, fairness, vibrance, rosiness;  // 0 to 100
  bool large_frame;                                  // chroma goes back by repeating samples, not by interpolation
};

Result SkinTone_VideoColourPass(TMemHandle memory, BK_ThreadPool* pool, const SkinToneVideoParams& params,
                                const BK_Image& frame);
