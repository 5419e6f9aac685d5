// Where the teeth are, and how they are whitened.
#pragma once

#include "corvane/corvane.h"

namespace teeth {

struct TeethMask {
  kit::Rect crop;   // the part of the picture that the mask covers
  OwnedPlane mask;  // at 1/1 to 1/4 of its size; the plane's rectangle holds the mouth. Empty: no teeth to see
};

// By the ratio of green to red, which is higher for teeth than for gums, lips and tongue. `landmarks` has 122 points.
Result TeethWhiten_BuildMask(TMemHandle memory, const BK_Image& image, const int32_t face[4],
                             const float (*landmarks)[2], TeethMask* out);
// Level 0 to 100.
Result TeethWhiten_ApplyMask(const BK_Image& image, const TeethMask& teeth, int64_t level);

}  // namespace teeth
