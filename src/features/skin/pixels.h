// The pixels of a plane, one at a time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>

#include "kit/image.h"
#include "kit/mask.h"

namespace skin {

inline uint8_t& At(const BK_Plane& plane, int64_t x, int64_t y) { return plane.data[y * plane.pitch + x]; }
inline uint8_t& At(const BK_Plane& plane, kit::Point p) { return At(plane, p.x, p.y); }

// Runs use(pixel, x, y) for all pixels of the plane, row by row.
template <typename Use>
void ForPixels(const BK_Plane& plane, Use&& use) {
  for (int32_t y = 0; y < plane.height; ++y)
    for (int32_t x = 0; x < plane.width; ++x) use(At(plane, x, y), x, y);
}

// The same for those that hold `value` when it is their turn; the others cost next to nothing.
template <typename Use>
void ForPixelsOf(const BK_Plane& plane, uint8_t value, Use&& use) {
  for (int32_t y = 0; y < plane.height; ++y) {
    uint8_t *const row = &At(plane, 0, y), *const end = row + plane.width;
    for (uint8_t* next = row; (next = static_cast<uint8_t*>(std::memchr(next, value, end - next))) != nullptr; ++next)
      use(*next, static_cast<int32_t>(next - row), y);
  }
}

// The smallest box around the points; right and bottom are their last column and row, not one beyond.
inline kit::Rect BoxOf(std::span<const kit::Point> points) {
  kit::Rect box = {points[0].x, points[0].y, points[0].x, points[0].y};
  for (const kit::Point& p : points)
    box = {std::min(box.left, p.x), std::min(box.top, p.y), std::max(box.right, p.x), std::max(box.bottom, p.y)};
  return box;
}

// The box around all pixels that are not 0, whatever rectangle the plane has; right and bottom lie one beyond.
inline kit::Rect BoxOfMask(BK_Plane mask) {
  mask.rect = {};
  return BK_BoundingRectNotValue(&mask, 0);
}

}  // namespace skin
