// Overlap of two boxes (left, top, right, bottom).
#pragma once

#include <algorithm>

namespace face {

struct Overlap {
  float joined = 0;   // common area over the area of both together
  float covered = 0;  // common area over the smaller one's
};

template <typename Number>
Overlap OverlapOf(const Number a[4], const Number b[4]) {
  const auto size = [](Number low, Number high) { return static_cast<float>(high) - static_cast<float>(low); };
  const float w = size(std::max(a[0], b[0]), std::min(a[2], b[2])),
              h = size(std::max(a[1], b[1]), std::min(a[3], b[3]));
  if (!(w > 0 && h > 0)) return {};
  const float area_a = size(a[0], a[2]) * size(a[1], a[3]), area_b = size(b[0], b[2]) * size(b[1], b[3]);
  return {w * h / (area_a + area_b - w * h), w * h / std::min(area_a, area_b)};
}

}  // namespace face
