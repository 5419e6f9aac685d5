#include "makeup/curves.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "kit/fast_math.h"
#include "platform/saturate.h"

namespace {

constexpr float kNothing = 1e-6f;
constexpr int64_t kMostSamples = int64_t{1} << 22;  // no picture has a longer curve

// Whole columns or rows from a to b, whichever are more.
int64_t Steps(MkPoint a, MkPoint b) {
  const MkPoint way = b - a;
  return std::max(SaturatingTruncate<int32_t>(std::fabs(way.x)), SaturatingTruncate<int32_t>(std::fabs(way.y)));
}
int64_t Steps(const MkPoint points[3]) { return Steps(points[0], points[1]) + Steps(points[1], points[2]); }

bool IsFinite(const MkCurve& curve) {
  return std::all_of(curve.begin(), curve.end(), [](MkPoint p) { return std::isfinite(p.x) && std::isfinite(p.y); });
}

// a + b t + c t²
struct Quadratic {
  MkPoint a, b, c;
  MkPoint At(float t) const { return a + t * b + t * t * c; }
  void Store(float coefficients[6]) const {
    if (coefficients == nullptr) return;
    const float values[6] = {a.x, b.x, c.x, a.y, b.y, c.y};
    std::copy_n(values, 6, coefficients);
  }
};

// Samples curve(i) for i from `first` to `end`, then the last of the three points.
template <typename Curve>
Result Sample(TMemHandle memory, int64_t first, int64_t end, MkPoint last, Curve curve, MkCurve* out) {
  *out = {};
  if (end - first > kMostSamples) return kErrorBadPoints;
  MkCurve samples(memory, end - first + 1);
  if (!samples) return kErrorNoMemory;
  for (int64_t i = first; i < end; ++i) samples[i - first] = curve(i);
  samples[end - first] = last;
  if (!IsFinite(samples)) return kErrorBadPoints;
  *out = std::move(samples);
  return kOk;
}

float CubeRoot(float x) {
  const auto bits = std::bit_cast<int32_t>(std::fabs(x));
  int32_t third = bits / 16 + bits / 4;
  third += third / 16;
  third += third / 256 + 0x2A5137A0;
  auto y = std::bit_cast<float>(third);
  for (int i = 0; i < 2; ++i) y = (2 * y + std::fabs(x) / (y * y)) * 0.33333334f;
  return x < 0 ? -y : y;
}

int SolveQuadratic(float b, float c, float d, float roots[3]) {
  if (std::fabs(b) < kNothing) {
    if (c == 0) return 0;
    roots[0] = -d / c;
    return 1;
  }
  const float discriminant = c * c - 4 * b * d;
  if (discriminant < -kNothing) return 0;
  if (discriminant <= kNothing) {
    roots[0] = -c / (2 * b);
    return 1;
  }
  const float root = BK_FastSqrt(discriminant);
  roots[0] = (-c - root) / (2 * b);
  roots[1] = (root - c) / (2 * b);
  return 2;
}

}  // namespace

Result MK_BuildSplineCurve(TMemHandle memory, const MkPoint* points, int64_t count, MkCurve* out) {
  *out = {};
  if (count < 2) return kOk;
  kit::Spline spline(memory, count);
  TRY(spline.Fit(points));
  const auto steps_of = [points](int64_t i) { return std::max<int64_t>(Steps(points[i], points[i + 1]) / 4, 1); };
  int64_t total = 0;
  for (int64_t i = 0; i < count - 1; ++i) total += steps_of(i) + 1;
  if (total > kMostSamples) return kErrorBadPoints;
  MkCurve samples(memory, total);
  if (!samples) return kErrorNoMemory;
  MkPoint* at = samples.get();
  for (int64_t i = 0; i < count - 1; ++i) {
    *at++ = points[i];
    const int64_t steps = steps_of(i);
    const float part = 1 / static_cast<float>(steps);
    for (int64_t j = 1; j <= steps; ++j) *at++ = spline.At(i, points[i], static_cast<float>(j) * part);
  }
  if (!IsFinite(samples)) return kErrorBadPoints;
  *out = std::move(samples);
  return kOk;
}

Result MK_BuildParabolaCurve3(TMemHandle memory, const MkPoint points[3], MkCurve* out, float coefficients[6]) {
  if (out != nullptr) *out = {};
  const MkPoint chord = points[2] - points[0];
  const float first = BK_FastSqrt(Length(points[1] - points[0])), second = BK_FastSqrt(Length(points[2] - points[1]));
  const float t1 = first / (first + second);
  if (!(t1 > 0 && t1 < 1)) return kErrorBadPoints;  // two points on one spot
  Quadratic curve;
  curve.c = (9 / (t1 * t1 - t1)) * ((points[1] - points[0]) - t1 * chord);
  curve.b = 3 * chord - curve.c;
  curve.a = points[0] - curve.b / 3 - curve.c / 9;
  curve.Store(coefficients);
  if (out == nullptr) return kOk;
  const int64_t steps = Steps(points);
  const auto at = [&](int64_t i) {
    return curve.At(static_cast<float>((static_cast<double>(i) / static_cast<double>(steps) + 1) / 3));
  };
  return Sample(memory, -steps, 2 * steps, points[2], at, out);
}

Result MK_BuildBezierCurve3(TMemHandle memory, const MkPoint points[3], MkCurve* out, float coefficients[6]) {
  const MkPoint before = points[1] - points[0], after = points[1] - points[2];
  const float d0 = Length(before), d1 = Length(after);
  MkPoint control = points[1];
  if (d0 > kNothing && d1 > kNothing) control = control + (BK_FastSqrt(d0 * d1) / 2) * (before / d0 + after / d1);
  const Quadratic curve = {points[0], 2 * (control - points[0]), points[2] - 2 * control + points[0]};
  curve.Store(coefficients);
  if (out == nullptr) return kOk;
  const int64_t steps = Steps(points);
  const auto at = [&](int64_t i) { return curve.At(static_cast<float>(i) / static_cast<float>(steps)); };
  return Sample(memory, 0, steps, points[2], at, out);
}

int MK_SolveCubic(float a, float b, float c, float d, float roots[3]) {
  if (std::fabs(a) <= kNothing) return SolveQuadratic(b, c, d, roots);
  const float second = b / a, first = c / a, shift = -second / 3;
  const float p = first - second * second / 3;
  const float q = (2 * second * second * second - 9 * second * first) / 27 + d / a;
  const float discriminant = 4 * p * p * p / 27 + q * q;
  if (discriminant > kNothing) {
    const float root = BK_FastSqrt(discriminant);
    roots[0] = shift + CubeRoot((root - q) / 2) + CubeRoot((-q - root) / 2);
    return 1;
  }
  if (discriminant < -kNothing) {
    const float reach = 2 * BK_FastSqrt(-p / 3);
    const float angle = BK_FastAcos(-(q / 2) * BK_FastSqrt(-27 / (p * p * p))) / 3;
    const float turns[3] = {0, 2.0943952f, 4.1887903f};
    for (int i = 0; i < 3; ++i) roots[i] = shift + reach * BK_FastCos(angle + turns[i]);
    return 3;
  }
  const float w = -CubeRoot(q / 2);
  roots[0] = shift + 2 * w;
  roots[1] = shift - w;
  return 2;
}

int MK_SolveCubicNewton(float a, float b, float c, float d, float start, float roots[3]) {
  float x = start;
  for (int i = 0; i < 20; ++i) {
    const float slope = (3 * a * x + 2 * b) * x + c;
    if (std::fabs(slope) < kNothing) break;
    const float step = (((a * x + b) * x + c) * x + d) / slope;
    x -= step;
    if (std::fabs(step) < kNothing) break;
  }
  roots[0] = x;
  if (std::fabs(a) <= kNothing || std::fabs(x) <= kNothing) return 1;
  const float sum = -b / a - x, discriminant = sum * sum + 4 * (d / a) / x;
  if (!(discriminant >= kNothing)) return 1;
  const float root = BK_FastSqrt(discriminant);
  roots[1] = (sum - root) / 2;
  roots[2] = (sum + root) / 2;
  return 3;
}
