// Shared by the scores: regions of marks, and tables of knots.
#pragma once

#include <algorithm>

#include "features/facecolor/analysis.h"

namespace facecolor {

using marks::Grower;
using marks::Region;

// Calls take(seed, region) for each region of 255, which is cleared before. What `take` paints stays.
template <typename Take>
void ForEachRegion(Grower* grower, BK_Plane* plane, Take&& take) {
  for (int32_t y = 0; y < plane->height; ++y) {
    for (int32_t x = 0; x < plane->width; ++x) {
      if (plane->data[y * plane->pitch + x] == 255) take(kit::Point{x, y}, grower->Grow8(plane, {x, y}, 255, 0));
    }
  }
}

// A line through a few knots; behind the last one its last piece goes on, down to `least`.
struct Knot {
  double at, score;
};
template <size_t N>
double Interpolate(const Knot (&knots)[N], double value, double least) {
  size_t i = 1;
  while (i + 1 < N && value >= knots[i].at) ++i;
  const Knot &a = knots[i - 1], &b = knots[i];
  return std::max(a.score + (b.score - a.score) * (value - a.at) / (b.at - a.at), least);
}

}  // namespace facecolor
