#include "kit/curve.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "kit/fast_math.h"
#include "platform/saturate.h"

namespace {

constexpr float kNothing = 1e-6f;

struct Vector {
  float x, y;
};
Vector operator+(Vector a, Vector b) { return {a.x + b.x, a.y + b.y}; }
Vector operator-(Vector a, Vector b) { return {a.x - b.x, a.y - b.y}; }
Vector operator*(float s, Vector a) { return {s * a.x, s * a.y}; }
Vector operator/(Vector a, float s) { return {a.x / s, a.y / s}; }
float Length(Vector a) { return BK_FastSqrt(a.x * a.x + a.y * a.y); }
Vector ToVector(BK_Point p) { return {static_cast<float>(p.x), static_cast<float>(p.y)}; }

// Columns or rows from a to b, whichever are more.
int64_t Steps(BK_Point a, BK_Point b) { return std::max(std::abs(int64_t{b.x} - a.x), std::abs(int64_t{b.y} - a.y)); }

bool Allocate(TMemHandle memory, int64_t count, BK_PointList* out) {
  *out = {MemBlock<BK_Point>(memory, count).release(), 0};
  return out->points != nullptr;
}

}  // namespace

void BK_FreeCurvePoints(TMemHandle memory, BK_PointList* list) {
  if (list == nullptr) return;
  TMemFree(memory, list->points);
  *list = {};
}

Result BK_SampleQuadCurve3(TMemHandle memory, const BK_Point* points, int64_t count, BK_PointList* out) {
  if (points == nullptr || out == nullptr || count != 3) return kErrorGeneral;
  const int64_t steps = Steps(points[0], points[1]) + Steps(points[1], points[2]);
  if (!Allocate(memory, steps + 1, out)) return kErrorNoMemory;
  const Vector p0 = ToVector(points[0]), p1 = ToVector(points[1]), p2 = ToVector(points[2]);
  const float d1 = Length(p1 - p0), d2 = Length(p2 - p1);
  Vector control = p1;
  if (d1 > kNothing && d2 > kNothing) control = p1 + 0.5f * BK_FastSqrt(d1 * d2) * ((p1 - p0) / d1 + (p1 - p2) / d2);
  for (int64_t i = 0; i < steps; ++i) {
    const float t = static_cast<float>(i) / static_cast<float>(steps);
    const Vector at = p0 + 2 * t * (control - p0) + t * t * (p0 - 2 * control + p2);
    out->points[i] = {SaturatingTruncate<int32_t>(at.x), SaturatingTruncate<int32_t>(at.y)};
  }
  out->points[steps] = points[2];
  out->count = steps + 1;
  return 0;
}

Result BK_SolveTridiagonal(TMemHandle memory, float* right_side, int64_t n, const BK_Tridiagonal* matrix) {
  if (right_side == nullptr || matrix == nullptr || n < 2) return kErrorInvalidArgument;
  MemBlock<float> room(memory, 2 * n);
  if (!room) return kErrorNoMemory;
  const float *a = matrix->lower, *b = matrix->diagonal, *c = matrix->upper, *d = right_side;
  float *x = room.get(), *next = x + n;
  const auto divided = [b](float value, int64_t i) { return std::fabs(b[i]) > kNothing ? value / b[i] : value; };
  for (int64_t i = 0; i < n; ++i) x[i] = divided(d[i], i);
  for (int sweep = 0; sweep < 10; ++sweep) {
    next[0] = std::fabs(b[0]) > kNothing ? (d[0] - c[0] * x[1]) / b[0] : x[0];
    for (int64_t i = 1; i < n - 1; ++i) next[i] = divided(d[i] - a[i] * x[i - 1] - c[i] * x[i + 1], i);
    next[n - 1] = divided(d[n - 1] - a[n - 1] * x[n - 2], n - 1);
    std::swap(x, next);
  }
  std::copy_n(x, n, right_side);
  return 0;
}

Result BK_SampleSplineCurve(TMemHandle memory, const BK_Point* points, int64_t count, BK_PointList* out,
                            int64_t scale) {
  if (points == nullptr || out == nullptr || count < 2) return kErrorInvalidArgument;
  *out = {};
  const int64_t n = count;
  MemBlock<float> room = MemBlock<float>::Zeroed(memory, 8 * n);
  if (!room) return kErrorNoMemory;
  const auto array = [&](int64_t i) { return room.get() + i * n; };
  float *dx = array(0), *dy = array(1), *tx = array(2), *ty = array(3), *ratio = array(4);
  float *lower = array(5), *diagonal = array(6), *upper = array(7);

  // Each chord's length in relation to the next one's; tangents follow from a smooth passage at the inner points.
  const auto length = [&](int64_t i) { return Length({dx[i], dy[i]}); };
  for (int64_t i = 0; i < n - 1; ++i) {
    const Vector chord = ToVector(points[i + 1]) - ToVector(points[i]);
    dx[i] = chord.x;
    dy[i] = chord.y;
  }
  for (int64_t i = 1; i < n - 1; ++i) ratio[i - 1] = length(i) < kNothing ? 0 : length(i - 1) / length(i);
  ratio[n - 2] = 1;
  diagonal[0] = 2;
  upper[0] = ratio[0];
  for (int64_t i = 1; i < n; ++i) lower[i] = 1;
  for (int64_t i = 1; i < n - 1; ++i) {
    diagonal[i] = 2 * ratio[i - 1] * (ratio[i - 1] + 1);
    upper[i] = ratio[i - 1] * ratio[i - 1] * ratio[i];
  }
  diagonal[n - 1] = 2 * ratio[n - 2];
  const BK_Tridiagonal matrix = {lower, diagonal, upper};
  for (int axis = 0; axis < 2; ++axis) {
    const float* chord = axis == 0 ? dx : dy;
    float* tangent = axis == 0 ? tx : ty;
    tangent[0] = 3 * chord[0];
    for (int64_t i = 1; i < n - 1; ++i) tangent[i] = 3 * (chord[i - 1] + ratio[i - 1] * ratio[i - 1] * chord[i]);
    tangent[n - 1] = 3 * chord[n - 2];
    if (const Result result = BK_SolveTridiagonal(memory, tangent, n, &matrix); result != 0) return result;
  }

  const auto steps_of = [points](int64_t i) { return std::max<int64_t>(Steps(points[i], points[i + 1]) / 4, 1); };
  int64_t total = 0;
  for (int64_t i = 0; i < n - 1; ++i) total += steps_of(i) + 1;
  if (!Allocate(memory, total, out)) return kErrorNoMemory;
  const auto append = [&](Vector at) {
    const auto rounded = [scale](float v) { return SaturatingTruncate<int32_t>(v * static_cast<float>(scale) + 0.5f); };
    out->points[out->count++] = {rounded(at.x), rounded(at.y)};
  };
  for (int64_t i = 0; i < n - 1; ++i) {
    const Vector start = ToVector(points[i]), chord = {dx[i], dy[i]}, leave = {tx[i], ty[i]},
                 arrive = ratio[i] * Vector{tx[i + 1], ty[i + 1]};
    append(start);
    const int64_t steps = steps_of(i);
    for (int64_t j = 1; j <= steps; ++j) {
      const float t = static_cast<float>(j) / static_cast<float>(steps);
      append(start + t * t * (3 - 2 * t) * chord + t * (t - 1) * (t - 1) * leave + t * t * (t - 1) * arrive);
    }
  }
  return 0;
}
