// What masks round faces remember from frame to frame.
#pragma once

#include <array>

#include "skinmask/refinement.h"

namespace skinmask {

// What is known of one face. It moves to another slot when the caller's order of faces changes.
struct FaceMemory {
  SkinCutModel colours;  // empty: a new face
  bool seen = false;     // in the last frame, at `rect` of the working frame
  kit::Rect rect = {};
};

struct VideoSlot {
  FaceMemory memory;
  bool accepted = false;  // the last frame gave the slot a sound mask
  // These two stay with the slot.
  OwnedPlane kept;  // the face's mask, at the working frame's size, for as long as it hardly moves
  kit::Point landmarks[95] = {};

  void Forget() {
    memory = {};
    accepted = false;
  }
};

// Everything happens in a frame of this width.
inline constexpr int64_t kWorkWidth = 360;

struct VideoState {
  static constexpr int64_t kSlots = 20;
  std::array<VideoSlot, kSlots> slots;
  bool any_accepted = false;                   // since faces were last forgotten
  bool started = false, callers_mask = false;  // the first frame decides who brings the mask
  OwnedPlane last_merged;                      // all faces of the last frame
  OwnedPlane last_union;                       // the same, kept steady and blended with earlier frames
};

// Finds one face's skin in the frame and adds it to `plane`, which has the working frame's size. A known face starts
// from its last mask and its colours so far.
Result SkinMask_BuildVideoFaceMask(SkinMaskContext* context, const pixels::View& frame, const SkinMaskFace& face,
                                   VideoSlot* slot, BK_Plane* plane);

}  // namespace skinmask
