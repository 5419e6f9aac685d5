// Automatic skin tone: follows the picture's darkest tones, brightens, and shifts the hue towards rose or cool.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

struct AutoToneParams {
  int32_t level;           // the largest face's
  int32_t tint_strength;   // all 0 to 100
  int32_t tint_balance;    // above 50 rosier, below cooler
  int32_t black_strength;  // of the stretch of the shadows
};

namespace skin_tone {

// `mask` (may be null, any size) weights the change. Video frames: a table for each channel; *black_level is smoothed
// from frame to frame, negative before the first.
Result AutoToneVideo(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* mask, const BK_Image& frame,
                     const AutoToneParams& params, int32_t* black_level);
// Photos: curves for red, green and blue.
Result AutoToneStill(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* mask, const BK_Image& photo,
                     const AutoToneParams& params);

// How far the black level moves in one frame; `found` is 0 when the frame has no dark tones.
int32_t SmoothBlackLevel(int32_t previous, int32_t found);

}  // namespace skin_tone
