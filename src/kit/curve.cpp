/*
 * Turns a few integer points into dense lists of pixel positions. The quadratic curve is evaluated
 * directly from one derived control point. For the spline, Fit computes chords, length ratios and
 * tangents into the shared `room_`, solving one tridiagonal system for x and one for y, and At
 * then reads them to evaluate single positions; Fit must therefore succeed before At is called.
 * The lists belong to the caller and go back through the memory handle they were allocated with.
 */
#include "kit/curve.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "kit/fast_math.h"
#include "kit/spline.h"
#include "platform/saturate.h"

namespace {

// Lengths and diagonal entries up to about this size count as zero and are not divided by.
constexpr float kNothing = 1e-6f;

using Vector = kit::FloatPoint;
Vector ToVector(kit::Point p) { return {static_cast<float>(p.x), static_cast<float>(p.y)}; }

// Columns or rows from a to b, whichever are more.
int64_t Steps(kit::Point a, kit::Point b) {
  // Widened before subtracting, so that distant coordinates cannot overflow. From (0, 0) to (10,
  // -4) it is 10.
  return std::max(std::abs(int64_t{b.x} - a.x), std::abs(int64_t{b.y} - a.y));
}

bool Allocate(TMemHandle memory, int64_t count, BK_PointList* out) {
  *out = {MemBlock<kit::Point>(memory, count).release(), 0};
  return out->points != nullptr;
}

}  // namespace

void BK_FreeCurvePoints(TMemHandle memory, BK_PointList* list) {
  if (list == nullptr) return;
  TMemFree(memory, list->points);
  *list = {};
}

// Gives one position for each step along the two legs, plus the end point.
Result BK_SampleQuadCurve3(TMemHandle memory, const kit::Point* points, int64_t count, BK_PointList* out) {
  if (points == nullptr || out == nullptr || count != 3) return kErrorGeneral;
  const int64_t steps = Steps(points[0], points[1]) + Steps(points[1], points[2]);
  if (!Allocate(memory, steps + 1, out)) return kErrorNoMemory;
  const Vector p0 = ToVector(points[0]), p1 = ToVector(points[1]), p2 = ToVector(points[2]);
  const float d1 = Length(p1 - p0), d2 = Length(p2 - p1);
  Vector control = p1;
  // Pushes the control point outwards from p1, because a quadratic curve does not reach its
  // control point. For (0, 0), (10, 10), (20, 0) it lands at about (10, 20), and the middle of the
  // curve, (p0 + 2 * control + p2) / 4, is (10, 10) again. With legs of unequal length the curve
  // only comes near p1. If p1 coincides with an end, it stays the control point itself.
  if (d1 > kNothing && d2 > kNothing) control = p1 + 0.5f * BK_FastSqrt(d1 * d2) * ((p1 - p0) / d1 + (p1 - p2) / d2);
  // With three equal points `steps` is 0: the loop and its division are skipped and the list holds
  // one point.
  for (int64_t i = 0; i < steps; ++i) {
    const float t = static_cast<float>(i) / static_cast<float>(steps);
    const Vector at = p0 + 2 * t * (control - p0) + t * t * (p0 - 2 * control + p2);
    out->points[i] = {SaturatingTruncate<int32_t>(at.x), SaturatingTruncate<int32_t>(at.y)};
  }
  // Copied from the input, so that rounding cannot move the end.
  out->points[steps] = points[2];
  out->count = steps + 1;
  return kOk;
}

// The number of sweeps is fixed and convergence is not tested, so the matrix should have a
// dominant diagonal. lower[0] and upper[n - 1] are not read and may stay unset.
Result BK_SolveTridiagonal(TMemHandle memory, float* right_side, int64_t n, const kit::Tridiagonal* matrix) {
  if (right_side == nullptr || matrix == nullptr || n < 2) return kErrorInvalidArgument;
  // Two vectors: each sweep reads the old values from `x` and writes `next`. The right side is
  // needed in every sweep and is overwritten after the last one.
  MemBlock<float> room(memory, 2 * n);
  if (!room) return kErrorNoMemory;
  const float *a = matrix->lower, *b = matrix->diagonal, *c = matrix->upper, *d = right_side;
  float *x = room.get(), *next = x + n;
  const auto divided = [b](float value, int64_t i) { return std::fabs(b[i]) > kNothing ? value / b[i] : value; };
  for (int64_t i = 0; i < n; ++i) x[i] = divided(d[i], i);
  for (int sweep = 0; sweep < 10; ++sweep) {
    // With a vanishing diagonal the first unknown keeps its value, while the other rows take their
    // numerator undivided.
    next[0] = std::fabs(b[0]) > kNothing ? (d[0] - c[0] * x[1]) / b[0] : x[0];
    for (int64_t i = 1; i < n - 1; ++i) next[i] = divided(d[i] - a[i] * x[i - 1] - c[i] * x[i + 1], i);
    next[n - 1] = divided(d[n - 1] - a[n - 1] * x[n - 2], n - 1);
    std::swap(x, next);
  }
  std::copy_n(x, n, right_side);
  return kOk;
}

namespace kit {

// In `room_`, n floats each: chords x and y, tangents x and y, ratios, and three bands of the system.
Result Spline::Fit(const FloatPoint* points) {
  // Solves for tangents that make slope and curvature continuous at the inner points, with no
  // curvature at the two ends.
  if (!room_) return kErrorNoMemory;
  float *lower = Array(5), *diagonal = Array(6), *upper = Array(7), *ratio = Ratio();
  for (int64_t i = 0; i < n_ - 1; ++i) {
    const FloatPoint chord = points[i + 1] - points[i];
    Chord(0)[i] = chord.x;
    Chord(1)[i] = chord.y;
  }
  const auto length = [this](int64_t i) { return Length({Chord(0)[i], Chord(1)[i]}); };
  // Length of a chord over that of the next one: 30 followed by 10 gives 3. At() multiplies the
  // arriving tangent by it, since each stretch runs t from 0 to 1 whatever its length.
  for (int64_t i = 1; i < n_ - 1; ++i) ratio[i - 1] = length(i) < kNothing ? 0 : length(i - 1) / length(i);
  // No chord follows the last one, so its arriving tangent is used unscaled.
  ratio[n_ - 2] = 1;
  diagonal[0] = 2;
  upper[0] = ratio[0];
  for (int64_t i = 1; i < n_; ++i) lower[i] = 1;
  for (int64_t i = 1; i < n_ - 1; ++i) {
    // With equal chords the ratio is 1 and an inner row becomes 1, 4, 1.
    diagonal[i] = 2 * ratio[i - 1] * (ratio[i - 1] + 1);
    upper[i] = ratio[i - 1] * ratio[i - 1] * ratio[i];
  }
  diagonal[n_ - 1] = 2 * ratio[n_ - 2];
  const kit::Tridiagonal matrix = {lower, diagonal, upper};
  for (int axis = 0; axis < 2; ++axis) {
    const float* chord = Chord(axis);
    float* tangent = Tangent(axis);
    // `tangent` goes into the solver as the right side and comes back as the solution; the matrix
    // serves both axes.
    tangent[0] = 3 * chord[0];
    for (int64_t i = 1; i < n_ - 1; ++i) tangent[i] = 3 * (chord[i - 1] + ratio[i - 1] * ratio[i - 1] * chord[i]);
    tangent[n_ - 1] = 3 * chord[n_ - 2];
    TRY(BK_SolveTridiagonal(memory_, tangent, n_, &matrix));
  }
  return kOk;
}

// Hermite form over stretch i, with t from 0 to 1. `start` must be point i, since the spline keeps
// chords and not points: t = 0 gives `start`, t = 1 gives `start` plus the chord.
FloatPoint Spline::At(int64_t i, FloatPoint start, float t) const {
  const FloatPoint chord = {Chord(0)[i], Chord(1)[i]}, leave = {Tangent(0)[i], Tangent(1)[i]},
                   arrive = Ratio()[i] * FloatPoint{Tangent(0)[i + 1], Tangent(1)[i + 1]};
  return start + t * t * (3 - 2 * t) * chord + t * (t - 1) * (t - 1) * leave + t * t * (t - 1) * arrive;
}

}  // namespace kit

Result BK_SampleSplineCurve(TMemHandle memory, const kit::Point* points, int64_t count, BK_PointList* out,
                            int64_t scale) {
  if (points == nullptr || out == nullptr || count < 2) return kErrorInvalidArgument;
  *out = {};
  MemBlock<Vector> exact(memory, count);
  if (!exact) return kErrorNoMemory;
  std::transform(points, points + count, exact.begin(), ToVector);
  kit::Spline spline(memory, count);
  TRY(spline.Fit(exact.get()));
  // About one position for every four pixels, and at least one step, so that equal neighbours do
  // not divide by zero.
  const auto steps_of = [points](int64_t i) { return std::max<int64_t>(Steps(points[i], points[i + 1]) / 4, 1); };
  int64_t total = 0;
  // Must match the appends below, which do not check for room. (0, 0), (40, 10), (40, 12) take 10
  // and 1 steps, so 11 + 2 = 13 positions.
  for (int64_t i = 0; i < count - 1; ++i) total += steps_of(i) + 1;
  if (!Allocate(memory, total, out)) return kErrorNoMemory;
  const auto append = [&](Vector at) {
    // Scales before rounding to keep the fraction: 7.3 at scale 4 gives 29, not 28.
    const auto rounded = [scale](float v) { return SaturatingTruncate<int32_t>(v * static_cast<float>(scale) + 0.5f); };
    out->points[out->count++] = {rounded(at.x), rounded(at.y)};
  };
  for (int64_t i = 0; i < count - 1; ++i) {
    const Vector start = ToVector(points[i]);
    append(start);
    const int64_t steps = steps_of(i);
    for (int64_t j = 1; j <= steps; ++j) append(spline.At(i, start, static_cast<float>(j) / static_cast<float>(steps)));
  }
  return kOk;
}
