// What the detector's networks see: a square of the picture, sampled at their size.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "face/codes.h"

// Fills `tensor`, planes of height x width floats from 0 to 255. The square's corners are given in parts of the
// picture's width and height and may lie outside it: what lies outside stays 0.
//
// `mode` 0: planes blue, green, red; 1: red, green, blue; 2: one grey plane, stretched to the full range.
// `transform` 0: as it is; 1: rows and columns exchanged, so that a face whose chin points right stands upright, as its
// mirror image; 2: upside down, mirrored too; 3: a quarter turn for a chin that points left.
// kFaceInvalidArgument for another mode, kFaceNoPixels for another pixel format.
Result FD_ConvertInput(const ImageDesc& picture, float* tensor, int32_t width, int32_t height, int32_t transform,
                       int32_t mode, float x0, float y0, float x1, float y1);
