// Triangles as rows of pixels, with values that run evenly across them.
#pragma once

#include <algorithm>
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

class TriangleEdge {
 public:
  TriangleEdge() = default;
  TriangleEdge(const TriangleCorner& from, const TriangleCorner& to, int start, int end)
      : start_(start), end_(end), x_(from.x) {
    const float inverse = 1.0f / static_cast<float>(end - start);
    slope_ = (to.x - from.x) * inverse;
    for (int i = 0; i < kValues; ++i) {
      value_[i] = from.value[i];
      step_[i] = (to.value[i] - from.value[i]) * inverse;
    }
  }

  int end() const { return end_; }
  bool LiesRightOf(const TriangleEdge& other) const { return slope_ > other.slope_ && x_ == other.x_; }

  float x = 0, value[kValues] = {};  // in the row gone to
  void GoTo(int y) {
    const auto rows = static_cast<float>(y - start_);
    x = x_ + slope_ * rows;
    for (int i = 0; i < kValues; ++i) value[i] = value_[i] + step_[i] * rows;
  }
  void GoDown() {
    x += slope_;
    for (int i = 0; i < kValues; ++i) value[i] += step_[i];
  }

 private:
  int start_ = 0, end_ = 0;
  float x_ = 0, slope_ = 0, value_[kValues] = {}, step_[kValues] = {};
};

inline bool SpanBetween(const TriangleEdge& left, const TriangleEdge& right, int y, int columns, Span& span) {
  if (!(left.x < right.x)) return false;
  span.y = y;
  span.first = left.x <= 0 ? 0 : SaturatingTruncate<int32_t>(left.x + 0.5);
  span.last = std::min(right.x <= 0 ? 0 : SaturatingTruncate<int32_t>(right.x + 0.5), columns - 1);
  if (span.first >= span.last) return false;
  const float inverse = 1.0f / (right.x - left.x);
  for (int i = 0; i < kValues; ++i) {
    const float step = (right.value[i] - left.value[i]) * inverse;
    span.value[i] = ToFixed(left.value[i] + step * (static_cast<float>(span.first) - left.x));
    span.step[i] = ToFixed(step);
  }
  return true;
}

// Calls draw(span) for each row of the triangle from `first_row` to `end_row` - 1. The rows above are walked, too, so
// that a row looks the same in whatever band it is drawn.
template <typename Draw>
void DrawTriangle(const TriangleCorner& a, const TriangleCorner& b, const TriangleCorner& c, int columns, int first_row,
                  int end_row, Draw&& draw) {
  struct Placed {
    const TriangleCorner* corner;
    int y, x;
    bool operator<(const Placed& other) const { return y != other.y ? y < other.y : x < other.x; }
  } placed[3];
  const TriangleCorner* corners[3] = {&a, &b, &c};
  for (int i = 0; i < 3; ++i)
    placed[i] = {corners[i], SaturatingTruncate<int32_t>(corners[i]->y), SaturatingTruncate<int32_t>(corners[i]->x)};
  std::sort(placed, placed + 3);
  if (placed[0].y >= end_row || placed[2].y < first_row) return;

  TriangleEdge edges[3];
  int count = 0;
  for (const auto& [from, to] : {std::pair(0, 1), std::pair(0, 2), std::pair(1, 2)})
    if (placed[from].y != placed[to].y)
      edges[count++] = TriangleEdge(*placed[from].corner, *placed[to].corner, placed[from].y, placed[to].y);
  if (count < 2) return;
  const bool turned = edges[0].LiesRightOf(edges[1]);
  TriangleEdge *left = &edges[turned], *right = &edges[!turned];
  int y = std::max(placed[0].y, 0);
  for (int part = 0; part < count - 1; ++part) {
    if (part == 1) (edges[2].end() > left->end() ? left : right) = &edges[2];
    left->GoTo(y);
    right->GoTo(y);
    for (const int last = std::min({left->end(), right->end(), end_row - 1}); y <= last; ++y) {
      Span span;
      if (y >= first_row && SpanBetween(*left, *right, y, columns, span)) draw(span);
      left->GoDown();
      right->GoDown();
    }
  }
}

}  // namespace portrait_ed
