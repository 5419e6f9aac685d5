// The template image that makeup, eye, lip and gloss features draw with: grey layers or a packed colour image, with key
// points in its own pixels that a feature maps onto the face.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

struct MakeupTemplate {
  ImageDesc image;  // format: 17 to 20 for one to four grey planes, 51 to 53 packed, or another makeup number
  const int32_t (*points)[2];  // x, y
  int64_t point_count;
  char name[32];  // with its closing zero; may be empty
};
