#include "kit/geometry.h"

#include <cmath>

#include "kit/fast_math.h"

namespace {

// Twice the triangle's area.
int64_t Area(const kit::Point p[3]) {
  return (int64_t{p[1].x} - p[0].x) * (int64_t{p[2].y} - p[0].y) -
         (int64_t{p[2].x} - p[0].x) * (int64_t{p[1].y} - p[0].y);
}
float Area(const kit::FloatPoint p[3]) {
  const kit::FloatPoint a = p[1] - p[0], b = p[2] - p[0];
  return a.x * b.y - b.x * a.y;
}

template <typename Point>
Result Affine(const Point to[3], const Point from[3], float out[6]) {
  if (to == nullptr || from == nullptr || out == nullptr || Area(from) == 0) return kErrorInvalidArgument;
  float inverse[9];
  for (int i = 0; i < 3; ++i) {
    inverse[i] = static_cast<float>(from[i].x);
    inverse[3 + i] = static_cast<float>(from[i].y);
    inverse[6 + i] = 1;
  }
  BK_InvertMatrix(inverse, inverse, 3);
  for (int column = 0; column < 3; ++column) {
    float x = 0, y = 0;
    for (int i = 0; i < 3; ++i) {
      x = std::fma(static_cast<float>(to[i].x), inverse[3 * i + column], x);
      y = std::fma(static_cast<float>(to[i].y), inverse[3 * i + column], y);
    }
    out[column] = x;
    out[3 + column] = y;
  }
  return kOk;
}

}  // namespace

Result BK_AffineFromTriangles(const kit::Point to[3], const kit::Point from[3], float out[6]) {
  return Affine(to, from, out);
}
Result BK_AffineFromTriangles(const kit::FloatPoint to[3], const kit::FloatPoint from[3], float out[6]) {
  return Affine(to, from, out);
}
