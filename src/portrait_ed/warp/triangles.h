// Triangles as rows of pixels, with values that run evenly across them.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "platform/saturate.h"

namespace portrait_ed {

inline constexpr int kFraction = 15;  // positions count 1 << kFraction for a pixel
inline constexpr int kOne = 1 << kFraction;

inline int32_t ToFixed(float value) { return SaturatingRound<int32_t>(static_cast<double>(value) * kOne); }
// Without the overflow of a position far outside.
inline int32_t Advance(int32_t value, int32_t step) {
  return static_cast<int32_t>(static_cast<uint32_t>(value) + static_cast<uint32_t>(step));
}

inline constexpr int kValues = 4;  // where the pixel comes from (x, y), and its place in the light map

struct TriangleCorner {
  float x, y;
  float value[kValues];
};

struct Span {
  int y, first, last;                     // pixels, both included
  int32_t value[kValues], step[kValues];  // at the first pixel, and from pixel to pixel
};

// Calls draw(span) for each row of the triangle from `first_row` to `end_row` - 1. Rows don't depend on each other: in
// whatever band one is drawn, it looks the same. Pixels whose middle lies inside are drawn. Neighbours reckon with the
// same edge and so leave no gap.
template <typename Draw>
void DrawTriangle(const TriangleCorner& a, const TriangleCorner& b, const TriangleCorner& c, int columns, int first_row,
                  int end_row, Draw&& draw) {
  const TriangleCorner* corner[3] = {&a, &b, &c};
  std::sort(corner, corner + 3, [](const auto* p, const auto* q) { return p->y < q->y; });
  const auto [top, middle, bottom] = corner;
  const auto at = [](const TriangleCorner* from, const TriangleCorner* to, float y) {
    const float part = to->y > from->y ? (y - from->y) / (to->y - from->y) : 0.0f;
    TriangleCorner between = {from->x + part * (to->x - from->x), y, {}};
    for (int i = 0; i < kValues; ++i) between.value[i] = from->value[i] + part * (to->value[i] - from->value[i]);
    return between;
  };
  const int last = std::min(SaturatingTruncate<int32_t>(std::floor(bottom->y)), end_row - 1);
  for (int y = std::max(SaturatingTruncate<int32_t>(std::ceil(top->y)), first_row); y <= last; ++y) {
    const auto row = static_cast<float>(y);
    TriangleCorner left = at(top, bottom, row),
                   right = row < middle->y ? at(top, middle, row) : at(middle, bottom, row);
    if (right.x < left.x) std::swap(left, right);
    Span span;
    span.y = y;
    span.first = std::max(SaturatingTruncate<int32_t>(std::ceil(left.x)), 0);
    span.last = std::min(SaturatingTruncate<int32_t>(std::floor(right.x)), columns - 1);
    if (span.first > span.last) continue;
    const float inverse = right.x > left.x ? 1.0f / (right.x - left.x) : 0.0f;
    for (int i = 0; i < kValues; ++i) {
      const float step = (right.value[i] - left.value[i]) * inverse;
      span.value[i] = ToFixed(left.value[i] + step * (static_cast<float>(span.first) - left.x));
      span.step[i] = ToFixed(step);
    }
    draw(span);
  }
}

}  // namespace portrait_ed
