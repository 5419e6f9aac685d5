// Connected regions of one value in a plane of labels.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "kit/image.h"
#include "kit/mask.h"

namespace skin {

using Points = std::span<const BK_Point>;

inline uint8_t& At(const BK_Plane& plane, int64_t x, int64_t y) { return plane.data[y * plane.pitch + x]; }
inline uint8_t& At(const BK_Plane& plane, BK_Point p) { return At(plane, p.x, p.y); }

// Runs use(pixel, x, y) for all pixels of the plane, row by row.
template <typename Use>
void ForPixels(const BK_Plane& plane, Use&& use) {
  for (int32_t y = 0; y < plane.height; ++y)
    for (int32_t x = 0; x < plane.width; ++x) use(At(plane, x, y), x, y);
}

// The smallest box around the points; right and bottom are their last column and row, not one beyond.
BK_Rect BoxOf(Points points);

// The box around all pixels that are not 0, whatever rectangle the plane has; right and bottom lie one beyond.
inline BK_Rect BoxOfMask(BK_Plane mask) {
  mask.rect = {};
  return BK_BoundingRectNotValue(&mask, 0);
}

// Finds regions, one at a time. One grower serves any number of regions in planes of its size.
class RegionGrower {
 public:
  RegionGrower(TMemHandle memory, const BK_Plane& plane) : queue_(memory, plane.width * plane.height + 1) {}
  explicit operator bool() const { return static_cast<bool>(queue_); }

  // Paints the seed, whatever it holds, and the pixels of value `match` connected to it over edges and corners (Grow8)
  // or edges only (Grow4). `paint` differs from `match`. The points are valid until the next call.
  Points Grow8(const BK_Plane& plane, BK_Point seed, uint8_t match, uint8_t paint);
  Points Grow4(const BK_Plane& plane, BK_Point seed, uint8_t match, uint8_t paint);

  // Areas of a and b that hold an a become all a, but for the b part when it is more than twice as large: that becomes
  // 0.
  void MergeLabels(const BK_Plane& plane, uint8_t a, uint8_t b);
  // Everything that is not connected to a border pixel of 0 by zeros becomes 255, the rest 0.
  void FillHoles(const BK_Plane& plane);

 private:
  template <typename Take>
  Points Grow(const BK_Plane& plane, BK_Point seed, int neighbours, Take&& take);

  MemBlock<BK_Point> queue_;
};

}  // namespace skin
