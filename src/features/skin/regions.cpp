#include "features/skin/regions.h"

namespace skin {
namespace {

constexpr BK_Point kNeighbours[8] = {{0, -1}, {-1, 0}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};

}  // namespace

BK_Rect BoxOf(Points points) {
  BK_Rect box = {points[0].x, points[0].y, points[0].x, points[0].y};
  for (const BK_Point& p : points)
    box = {std::min(box.left, p.x), std::min(box.top, p.y), std::max(box.right, p.x), std::max(box.bottom, p.y)};
  return box;
}

// take(pixel) says whether a pixel belongs to the region, and changes it so that it is not taken twice.
template <typename Take>
Points RegionGrower::Grow(const BK_Plane& plane, BK_Point seed, int neighbours, Take&& take) {
  BK_Point* points = queue_.get();
  points[0] = seed;
  size_t count = 1;
  for (size_t i = 0; i < count; ++i)
    for (int n = 0; n < neighbours; ++n) {
      const BK_Point p = {points[i].x + kNeighbours[n].x, points[i].y + kNeighbours[n].y};
      if (p.x < 0 || p.y < 0 || p.x >= plane.width || p.y >= plane.height) continue;
      if (take(At(plane, p))) points[count++] = p;
    }
  return {points, count};
}

Points RegionGrower::Grow8(const BK_Plane& plane, BK_Point seed, uint8_t match, uint8_t paint) {
  At(plane, seed) = paint;
  return Grow(plane, seed, 8, [=](uint8_t& pixel) { return pixel == match && (pixel = paint, true); });
}

Points RegionGrower::Grow4(const BK_Plane& plane, BK_Point seed, uint8_t match, uint8_t paint) {
  At(plane, seed) = paint;
  return Grow(plane, seed, 4, [=](uint8_t& pixel) { return pixel == match && (pixel = paint, true); });
}

void RegionGrower::MergeLabels(const BK_Plane& plane, uint8_t a, uint8_t b) {
  constexpr uint8_t kWasA = 123, kWasB = 56;
  ForPixels(plane, [&](uint8_t& seed, int32_t x, int32_t y) {
    if (seed != a) return;
    seed = kWasA;
    size_t count_b = 0;
    const Points region = Grow(plane, {x, y}, 4, [&](uint8_t& pixel) {
      if (pixel != a && pixel != b) return false;
      count_b += pixel == b;
      pixel = pixel == b ? kWasB : kWasA;
      return true;
    });
    if (count_b <= 2 * (region.size() - count_b)) return;
    for (const BK_Point& p : region)
      if (At(plane, p) == kWasB) At(plane, p) = 0;
  });
  ForPixels(plane, [&](uint8_t& pixel, int32_t, int32_t) {
    if (pixel == kWasA || pixel == kWasB) pixel = a;
  });
}

void RegionGrower::FillHoles(const BK_Plane& plane) {
  constexpr uint8_t kOutside = 127;
  const auto fill_from = [&](int64_t x, int64_t y) {
    if (At(plane, x, y) == 0) Grow4(plane, {static_cast<int32_t>(x), static_cast<int32_t>(y)}, 0, kOutside);
  };
  for (int64_t y = 0; y < plane.height; ++y) fill_from(0, y), fill_from(plane.width - 1, y);
  for (int64_t x = 0; x < plane.width; ++x) fill_from(x, 0), fill_from(x, plane.height - 1);
  ForPixels(plane, [](uint8_t& pixel, int32_t, int32_t) { pixel = pixel == kOutside ? 0 : 255; });
}

}  // namespace skin
