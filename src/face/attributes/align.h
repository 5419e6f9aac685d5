// Cuts a face out of a picture as the estimator's network wants it: eyes level, in the middle, at one size.
#pragma once

#include <cstdint>

#include "face/pixels.h"

inline constexpr int32_t kFaceAttrSide = 60;  // the crop's, 3.52 eye distances of the picture

struct FaceAttr_Eyes {
  int32_t ax, ay, bx, by;  // pixels; either eye may come first
};

// Writes 60 x 60 pixels without gaps: blue, green, red for three channels, grey for one. `code`: eyes to mouth point
// down in 1, right in 2, left in 3, up in 4. False when both eyes are one pixel; the crop is then black.
bool FaceAttr_AlignFace(const face::PixelView& picture, int32_t code, const FaceAttr_Eyes& eyes, uint8_t* crop,
                        int32_t channels);
// How far the eyes' line is turned, in whole degrees.
int32_t FaceAttr_EyeAngle(int32_t code, const FaceAttr_Eyes& eyes);
