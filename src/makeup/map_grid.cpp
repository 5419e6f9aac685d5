#include "makeup/map_grid.h"

#include <cmath>

namespace makeup {
namespace {

constexpr float kNothing = 1e-6f;

int32_t Rounded(double value) { return SaturatingTruncate<int32_t>(value + 0.5); }
int64_t Fixed(float value) {
  constexpr float kFarthest = 0x1p28f;
  return SaturatingTruncate<int64_t>(std::clamp(value, -kFarthest, kFarthest) * 65536.0f);
}

// What lies between two positions, `gap` entries of `stride` numbers apart.
void FillGap(int32_t* entry, int64_t stride, int32_t gap, bool keep_lone) {
  const int32_t half = gap / 2;
  if (half == 0) return;
  const Position a = {entry[0], entry[1]}, b = {entry[gap * stride], entry[gap * stride + 1]};
  Position middle = kNowhere;
  if (a.known() && b.known())
    middle = {static_cast<int32_t>((int64_t{a.x} + b.x) >> 1), static_cast<int32_t>((int64_t{a.y} + b.y) >> 1)};
  else if (keep_lone && (a.known() || b.known()))
    middle = a.known() ? a : b;
  int32_t* const between = entry + half * stride;
  between[0] = middle.x;
  between[1] = middle.y;
  FillGap(entry, stride, half, keep_lone);
  FillGap(between, stride, half, keep_lone);
}

}  // namespace

float Parabola::Nearest(MkPoint p, float* near) const {
  // Where the way to p stands square on the curve.
  const MkPoint offset = {c_[0] - p.x, c_[3] - p.y}, first = {c_[1], c_[4]}, second = {c_[2], c_[5]};
  const float a = 2 * Dot(second, second), b = 3 * Dot(first, second), c = Dot(first, first) + 2 * Dot(offset, second),
              d = Dot(offset, first);
  float roots[3];
  const int count = *near < 0 ? MK_SolveCubic(a, b, c, d, roots) : MK_SolveCubicNewton(a, b, c, d, *near, roots);
  float best = -1, least = INFINITY;
  for (int i = 0; i < count; ++i) {
    const float t = std::clamp(roots[i], 0.0f, 1.0f);
    const MkPoint way = At(t) - p;
    const float distance = Dot(way, way);
    if (distance < least) {
      least = distance;
      best = t;
    }
  }
  *near = std::max(best, 0.0f);
  return best >= kNothing && best <= 0.999999f ? best : -1;
}

Similarity::Similarity(MkPoint from0, MkPoint from1, MkPoint to0, MkPoint to1) {
  const MkPoint from = from0 - from1, to = to0 - to1;
  const float square = Dot(from, from);
  known_ = square >= kNothing;
  if (!known_) return;
  a_ = Dot(from, to) / square;
  b_ = (from.y * to.x - from.x * to.y) / square;
  x_ = to0.x - a_ * from0.x - b_ * from0.y;
  y_ = to0.y + b_ * from0.x - a_ * from0.y;
  a16_ = Fixed(a_);
  b16_ = Fixed(b_);
  x16_ = Fixed(x_);
  y16_ = Fixed(y_);
}

MkPoint Similarity::At(MkPoint p) const {
  return {static_cast<float>(Rounded(double{a_ * p.x} + double{b_ * p.y} + x_)),
          static_cast<float>(Rounded(double{a_ * p.y} - double{b_ * p.x} + y_))};
}

MkRect Similarity::Around(const MkRect& rect) const {
  MkRect around = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
  for (const int32_t x : {rect.left, rect.right})
    for (const int32_t y : {rect.top, rect.bottom}) {
      const MkPoint at = At({static_cast<float>(x), static_cast<float>(y)});
      const auto column = SaturatingTruncate<int32_t>(at.x), row = SaturatingTruncate<int32_t>(at.y);
      around = {std::min(around.left, column), std::min(around.top, row), std::max(around.right, column),
                std::max(around.bottom, row)};
    }
  return around;
}

MkRect AlignInwards(const MkRect& rect, int32_t step) {
  return {(rect.left + step - 1) / step * step, (rect.top + step - 1) / step * step, rect.right / step * step,
          rect.bottom / step * step};
}

Result OpenMap(TMemHandle memory, const MkRect& rect, MkCoordMap* map) {
  constexpr int64_t kMostPixels = int64_t{1} << 28;
  *map = {};
  const int64_t width = int64_t{rect.right} - rect.left, height = int64_t{rect.bottom} - rect.top;
  if (width < 1 || height < 1) return kOk;
  if (width > kMostPixels / height) return kErrorNoMemory;
  map->positions = MemBlock<int32_t>(memory, 2 * width * height);
  if (!map->positions) return kErrorNoMemory;
  std::fill(map->positions.begin(), map->positions.end(), -1);
  map->rect = rect;
  return kOk;
}

void Interpolate(MkCoordMap* map, int32_t step, bool keep_lone) {
  const int64_t width = kit::Width(map->rect), height = kit::Height(map->rect);
  for (int64_t y = 0; y < height; y += step)
    for (int64_t x = 0; x + step < width; x += step)
      FillGap(map->positions.get() + 2 * (y * width + x), 2, step, keep_lone);
  for (int64_t y = 0; y + step < height; y += step)
    for (int64_t x = 0; x < width; ++x) FillGap(map->positions.get() + 2 * (y * width + x), 2 * width, step, keep_lone);
}

}  // namespace makeup
