// Cuts a face out of a picture as the estimator's network wants it: eyes level, in the middle, at one size.
#pragma once

#include <cstdint>

#include "face/attributes/net.h"
#include "face/pixels.h"

namespace face {

// Where a face lies in its crop, in eye distances of the picture: the crop is `across` wide and `down` high, with the
// eyes `eyes` below its top. A larger image shows more round the same face.
struct FaceCut {
  int32_t width = 60, height = 60;  // pixels
  float eyes = 1.76f, across = 3.52f, down = 3.52f;
};

struct EyePair {
  int32_t ax, ay, bx, by;  // pixels; either eye may come first
};

}  // namespace face

// Fills an image of bytes: blue, green, red for three channels, grey for one. `code` as in face/orientation.h. False
// when both eyes are one pixel, or for another number of channels; the image is then black.
bool FaceAttr_AlignFace(const pixels::View& picture, uint32_t code, const face::EyePair& eyes, FAN_Image* image,
                        const face::FaceCut& cut = {});

namespace face {

// How far the eyes' line is turned, in whole degrees.
int32_t EyeAngle(uint32_t code, const EyePair& eyes);

}  // namespace face
