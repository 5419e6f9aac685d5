// The area in which one eye's bag is worked on, and a mask in the shape of a bag, laid on it by the eye's corners.
#pragma once

#include "features/skin/eyebag/eyes.h"

namespace depouch {

// The corners of the bag: its ends along the eye's axis, and two depths below the eye.
struct KeyPoints {
  kit::Point left_end, upper, right_end, lower;
};

struct WorkArea {
  KeyPoints key;
  kit::Rect rect;  // of the picture, even and mostly cut at multiples of 16
  int32_t depth;   // pyramid levels; the mask has 1 / 2^(depth - 1) of the rectangle's size
  OwnedPlane mask;

  bool IsEmpty() const { return rect.left >= rect.right || rect.top >= rect.bottom; }
};

// How far the bag reaches: depths as shares of the eye's length, how far both corners slide outwards, and the margin
// around it as a part of that length.
struct Reach {
  float upper, lower, slide;
  int32_t margin;
};
inline constexpr Reach kSoftReach = {0.45f, 1.0f, 0.15f, 8}, kColourReach = {0.3f, 0.95f, 0.2f, 8};

// For the two ways of treating a bag. The second cuts the mask at the face's contour.
Result FindStrongArea(TMemHandle memory, const Eye& eye, const BK_Image& image, WorkArea* out);
Result FindSoftArea(TMemHandle memory, const Eye& eye, const BK_Image& image, const Reach& reach, WorkArea* out);

}  // namespace depouch
