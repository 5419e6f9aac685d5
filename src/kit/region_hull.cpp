// Lines on a plane, and the outline around a region, closed corner by corner between its outermost rows and columns.
#include <algorithm>
#include <cstdlib>

#include "kit/mk_image.h"

namespace {

struct Span {
  // -1 marks a line without any sample of the region.
  int32_t first = -1, last = -1;
  bool empty() const { return first < 0; }
};

class Hull {
 public:
  Hull(MkPlane* plane, uint8_t above, uint8_t value) : plane_(*plane), above_(above), value_(value) {}

  void Draw() {
    const auto width = static_cast<int32_t>(plane_.width), height = static_cast<int32_t>(plane_.height);
    int32_t left = width, right = -1, top = -1, bottom = -1;
    for (int32_t y = 0; y < height; ++y) {
      const Span row = Row(y);
      if (row.empty()) continue;
      if (top < 0) top = y;
      bottom = y;
      left = std::min(left, row.first);
      right = std::max(right, row.last);
    }
    // Nothing is drawn for an empty region, where left is still the width and right -1, nor for
    // one that is a single row or column.
    if (left >= right || top >= bottom) return;
    // Measured before the first line is drawn, because drawn samples count as region too if the
    // value is greater than `above`.
    const Span upper = Row(top), lower = Row(bottom), first = Column(left), last = Column(right);
    MK_DrawPlaneLine(&plane_, {upper.first, top}, {upper.last, top}, value_);
    MK_DrawPlaneLine(&plane_, {lower.first, bottom}, {lower.last, bottom}, value_);
    MK_DrawPlaneLine(&plane_, {left, first.first}, {left, first.last}, value_);
    MK_DrawPlaneLine(&plane_, {right, last.first}, {right, last.last}, value_);
    // The upper corners run down to the topmost region sample of the outermost column, the lower
    // ones up to its bottommost.
    CloseCorner({upper.first, top}, first.first, true);
    CloseCorner({lower.first, bottom}, first.last, true);
    CloseCorner({upper.last, top}, last.first, false);
    CloseCorner({lower.last, bottom}, last.last, false);
  }

 private:
  uint8_t& At(int64_t x, int64_t y) const { return plane_.data[y * plane_.pitch + x]; }

  template <typename Pixel>
  Span Find(int64_t count, Pixel pixel) const {
    Span span;
    for (int32_t i = 0; i < count; ++i) {
      // The region is what lies strictly above the threshold. Gaps inside a line don't matter,
      // since only the first and last hit are kept.
      if (pixel(i) <= above_) continue;
      if (span.empty()) span.first = i;
      span.last = i;
    }
    return span;
  }
  Span Row(int64_t y) const {
    return Find(plane_.width, [&](int64_t x) { return At(x, y); });
  }
  Span Column(int64_t x) const {
    return Find(plane_.height, [&](int64_t y) { return At(x, y); });
  }

  // From the end of an outermost row to the outermost column: what lies as far out as the last corner is the next one.
  void CloseCorner(kit::Point corner, int32_t end, bool left) const {
    const int32_t step = corner.y < end ? 1 : -1;
    // Row `end` itself is still handled. If the corner is already in that row, there is nothing to
    // close.
    for (int32_t y = corner.y; y != end;) {
      y += step;
      const Span row = Row(y);
      if (row.empty()) continue;
      const int32_t x = left ? row.first : row.last;
      // Rows that lie further in are skipped, so the outline doesn't turn back inwards. From a
      // left corner at x = 5, rows starting at 6, 3, 4 and 2 give lines to 3 and then 2.
      if (left ? x > corner.x : x < corner.x) continue;
      MK_DrawPlaneLine(&plane_, corner, {x, y}, value_);
      corner = {x, y};
    }
  }

  const MkPlane& plane_;
  uint8_t above_, value_;
};

}  // namespace

void MK_DrawPlaneLine(const MkPlane* plane, kit::Point a, kit::Point b, uint8_t value) {
  // One step per sample along the longer axis leaves no gaps. Nothing is clipped here, so both
  // ends must lie in the plane.
  const int64_t dx = int64_t{b.x} - a.x, dy = int64_t{b.y} - a.y, steps = std::max(std::abs(dx), std::abs(dy));
  const auto at = [plane](int64_t x, int64_t y) -> uint8_t& { return plane->data[y * plane->pitch + x]; };
  // Covers equal end points as well: steps is then 0, and the loop with its division doesn't run.
  at(a.x, a.y) = value;
  // From (0, 0) to (4, 2) there are 4 steps: (1, 0), (2, 1), (3, 1) and (4, 2), with the division
  // cutting off fractions.
  for (int64_t i = 1; i <= steps; ++i) at((a.x * steps + i * dx) / steps, (a.y * steps + i * dy) / steps) = value;
}

void MK_DrawRegionHull(MkPlane* plane, uint8_t above, uint8_t value) { Hull(plane, above, value).Draw(); }
