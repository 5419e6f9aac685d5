// The template image that makeup, eye, lip and gloss features draw with: grey layers or a packed colour image, with key
// points in its own pixels that a feature maps onto the face.
//
// How to draw one:
// - For the eye or cheek on the left of the picture, with the outer corner on the left. The other side gets the mirror
//   image.
// - Leave the outermost rows and columns empty: white for lines and lashes, 0 for all else. What has no place in the
//   template reads the pixel in its corner.
// - Liner and lashes: three points, outer corner, lid, inner corner; 400 pixels from corner to corner. Put the point on
//   the lid 80 pixels above the corners, or 40 below them for the lower lid, which is how most eyes are. A template
//   with less than half of the face's arch comes out upside down.
// - What stands off the line through these points is flattened, so that lashes stay short on narrow eyes: by 1.25 on a
//   usual upper lid, by 2.5 on a lower one. Draw lower lashes and lines 2.5 times as high as they shall be.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

// The formats in which configurations and packs bring materials.
enum MaterialFormat : uint32_t {
  kMaterialGrey = 17,  // one plane; the numbers after it: two to four
  kMaterialLastGrey = 20,
  kMaterialColour = 51,  // three bytes a pixel in one plane; the numbers after it: with one or two grey planes
  kMaterialLastColour = 53,
};

struct MakeupTemplate {
  ImageDesc image;             // format: a MaterialFormat or another makeup number
  const int32_t (*points)[2];  // x, y
  int64_t point_count;
  char name[32];  // with its closing zero; may be empty
};
