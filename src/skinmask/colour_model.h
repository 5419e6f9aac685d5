// What a face's skin looks like, learned from the face itself.
#pragma once

#include "skinmask/face.h"

namespace skinmask {

// Of Y, U and V.
struct SkinColourStats {
  int64_t mean[3], variance[3];
};
// Over the pixels whose mask is 255; all 0 when there is none.
SkinColourStats SkinMask_MaskedColourStats(const FacePicture& picture, const BK_Plane& mask);

// Marks (255) skin by colour alone: a seed between eyes and chin that is almost surely skin, cleaned, and what looks
// like it on the forehead and the neck. The mask has the picture's size.
void SkinMask_FaceColourMask(const FacePicture& picture, const SkinMaskFace& face, BK_Plane* mask);

}  // namespace skinmask
