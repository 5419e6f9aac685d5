// The component's context, and what all its calls do first.
#pragma once

#include "kit/thread_pool.h"
#include "skinmask/frame.h"
#include "skinmask/skinmask.h"
#include "skinmask/video_state.h"

struct SkinMaskContext {
  TMemHandle memory = nullptr;
  BK_ThreadPool* pool = nullptr;
  MemBlock<uint8_t> own_mask;   // what a caller without a mask of its own got last
  OwnedPlane last_colour_mask;  // of ProcessColorVideo; empty: the next frame is kept as it is
  skinmask::VideoState video;   // of ProcessVideo
};

namespace skinmask {

// kSkinMaskWrongMask unless the mask has the frame's size, or that divided by one whole number.
Result CheckMask(const pixels::View& frame, const SkinMaskPlane& mask, bool exact_pitch);
// Gives the caller a cleared mask that stays the context's.
Result LendMask(SkinMaskContext* context, int64_t width, int64_t height, SkinMaskPlane* mask);
// For faces whose widest has `face_width` pixels: at most 70 of them in the mask.
Result LendMaskForFaces(SkinMaskContext* context, int64_t width, int64_t height, int64_t face_width,
                        SkinMaskPlane* mask);
void ClearMask(const SkinMaskPlane& mask);

// Draws a mask towards the smaller of the previous and the present value; both get the result.
void SkinMask_TemporalBlend(uint8_t* last, int64_t last_pitch, uint8_t* mask, int64_t pitch, int64_t width,
                            int64_t height);

}  // namespace skinmask
