// The eyes as the features below them see them.
#pragma once

#include <cstdint>

#include "corvane/corvane.h"
#include "face/landmarks.h"
#include "kit/geometry.h"

namespace depouch {

using face::landmarks::kLandmarks;

// Points in picture pixels. `start` and `end` are the corners, `lid` the middle of the lower lid.
struct Eye {
  bool first;
  kit::Point start, end, lid;
  kit::Point contour[3];  // of the face beside the eye

  // The corners in the order in which curves run below the eye: the inner one first.
  kit::Point Inner() const { return first ? end : start; }
  kit::Point Outer() const { return first ? start : end; }
  bool IsEmpty() const { return start.x == end.x && start.y == end.y; }
};

// Those that the picture shows.
struct Eyes {
  Eye eye[2];
  int count = 0;
  const Eye* begin() const { return eye; }
  const Eye* end() const { return eye + count; }
};

// False for a face without 122 landmarks, without an eye in the picture, or with an eye corner outside its rectangle:
// it is turned too far.
bool EyesOf(const CorvaneContext& context, int64_t face, Eyes* out);

}  // namespace depouch
