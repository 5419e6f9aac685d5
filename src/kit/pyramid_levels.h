// Where the samples of a pyramid's level lie. Coordinates are those of the whole picture at that level.
#pragma once

#include <algorithm>

#include "kit/pyramid.h"

namespace pyramid {

struct Range {
  int64_t begin, end;  // end exclusive
  int64_t Size() const { return end - begin; }
};

// One axis of a level: its buffer, seen from the picture's coordinates at that level.
struct Axis {
  int64_t start;  // coordinate of buffer position 0
  int64_t size;   // of the buffer
  int64_t image;  // of the picture

  Range ImagePart() const { return {std::max<int64_t>(start, 0), std::min(start + size, image)}; }
};

inline Axis Columns(const BK_PyrLevel& level) {
  return {int64_t{level.origin.x} - level.border.left, level.width, level.image_size.width};
}
inline Axis Rows(const BK_PyrLevel& level) {
  return {int64_t{level.origin.y} - level.border.top, level.height, level.image_size.height};
}

inline uint8_t* At(const BK_PyrLevel& level, int64_t x, int64_t y) {
  return level.data + (y - Rows(level).start) * level.stride + (x - Columns(level).start);
}

inline uint8_t* Inner(const BK_PyrLevel& level) { return At(level, level.origin.x, level.origin.y); }

// Mirrors the picture's edge into the border around it, without the edge's own samples twice.
void FillBorder(const BK_PyrLevel& level);

}  // namespace pyramid
