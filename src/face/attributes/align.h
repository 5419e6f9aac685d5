// Cuts a face out of a picture as the estimator's network wants it: eyes level, in the middle, at one size.
#pragma once

#include <cstdint>

#include "face/attributes/net.h"
#include "face/pixels.h"

// Where a face lies in its crop, in eye distances of the picture: the crop is `across` wide and `down` high, with the
// eyes `eyes` below its top. A larger image shows more round the same face.
struct FaceAttr_Cut {
  int32_t width = 60, height = 60;  // pixels
  float eyes = 1.76f, across = 3.52f, down = 3.52f;
};

struct FaceAttr_Eyes {
  int32_t ax, ay, bx, by;  // pixels; either eye may come first
};

// Fills an image of bytes: blue, green, red for three channels, grey for one. `code` as in face/orientation.h. False
// when both eyes are one pixel, or for another number of channels; the image is then black.
bool FaceAttr_AlignFace(const pixels::View& picture, uint32_t code, const FaceAttr_Eyes& eyes, FAN_Image* image,
                        const FaceAttr_Cut& cut = {});
// How far the eyes' line is turned, in whole degrees.
int32_t FaceAttr_EyeAngle(uint32_t code, const FaceAttr_Eyes& eyes);
