// How maps from a face to a template are made: exactly at every few pixels, and evenly between. What they share: curves
// through three points, the nearest place on one, and the similarity between two segments.
#pragma once

#include <algorithm>

#include "kit/fast_math.h"
#include "makeup/context.h"
#include "platform/saturate.h"

namespace makeup {

struct Position {
  int32_t x, y;  // in the template, 16.16
  bool known() const { return x >= 1; }
};
inline constexpr Position kNowhere = {-1, -1};

inline float Length(MkPoint a) { return BK_FastSqrt(a.x * a.x + a.y * a.y); }
inline float Dot(MkPoint a, MkPoint b) { return a.x * b.x + a.y * b.y; }

// Through three points, the first at 1/3 and the last at 2/3.
class Parabola {
 public:
  // kErrorBadPoints for points that have no curve.
  Result Fit(TMemHandle memory, MkPoint a, MkPoint b, MkPoint c) {
    const MkPoint points[3] = {a, b, c};
    return MK_BuildParabolaCurve3(memory, points, nullptr, c_);
  }
  MkPoint At(float t) const { return {(c_[2] * t + c_[1]) * t + c_[0], (c_[5] * t + c_[4]) * t + c_[3]}; }
  MkPoint Way(float t) const { return {c_[1] + 2 * c_[2] * t, c_[4] + 2 * c_[5] * t}; }
  // The parameter of the point nearest to `p`, or -1 where the curve has ended. `near` is that of a place beside it, or
  // below 0; it becomes this one's.
  float Nearest(MkPoint p, float* near) const;

 private:
  float c_[6] = {};
};

// Turns, scales and moves: the segment from[0], from[1] onto to[0], to[1].
class Similarity {
 public:
  Similarity(MkPoint from0, MkPoint from1, MkPoint to0, MkPoint to1);
  bool known() const { return known_; }  // false when the first segment is a point
  MkPoint At(MkPoint p) const;           // on whole pixels
  MkRect Around(const MkRect& rect) const;
  // Of a whole pixel, in 16.16.
  int64_t X(int64_t x, int64_t y) const { return a16_ * x + b16_ * y + x16_; }
  int64_t Y(int64_t x, int64_t y) const { return a16_ * y - b16_ * x + y16_; }

 private:
  bool known_;
  float a_ = 0, b_ = 0, x_ = 0, y_ = 0;
  int64_t a16_ = 0, b16_ = 0, x16_ = 0, y16_ = 0;
};

// A template in its own pixels: is there a whole cell of four pixels at this place?
inline Position Inside(const MkRect& shape, int64_t x, int64_t y) {
  const bool inside =
      x >> 16 >= shape.left && x >> 16 < shape.right - 1 && y >> 16 >= shape.top && y >> 16 < shape.bottom - 1;
  return inside ? Position{static_cast<int32_t>(x), static_cast<int32_t>(y)} : kNowhere;
}

// Left and top go up, right and bottom down, to multiples of `step`.
MkRect AlignInwards(const MkRect& rect, int32_t step);

// An empty map over the rectangle, all nowhere. kErrorNoMemory also for one larger than any picture.
Result OpenMap(TMemHandle memory, const MkRect& rect, MkCoordMap* map);

// Every `step`-th pixel gets the position that `exact` finds for it, called row by row with (x, y, first in its row);
// the others lie evenly between two of these. A neighbour that leads nowhere takes them along, unless `keep_lone`.
void Interpolate(MkCoordMap* map, int32_t step, bool keep_lone);
template <typename Exact>
void FillMap(MkCoordMap* map, int32_t step, bool keep_lone, Exact exact) {
  const MkRect& rect = map->rect;
  const int64_t width = kit::Width(rect);
  for (int32_t y = rect.top; y < rect.bottom; y += step)
    for (int32_t x = rect.left; x < rect.right; x += step) {
      const Position at = exact(x, y, x == rect.left);
      int32_t* const entry = map->positions.get() + 2 * ((y - rect.top) * width + x - rect.left);
      entry[0] = at.x;
      entry[1] = at.y;
    }
  Interpolate(map, step, keep_lone);
}

}  // namespace makeup
