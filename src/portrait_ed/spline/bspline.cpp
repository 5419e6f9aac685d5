#include "portrait_ed/spline/bspline.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <new>
#include <stdexcept>

namespace portrait_ed {
namespace {

constexpr float kSixth = 1.0f / 6, kThird = 1.0f / 3, kTwoThirds = 2.0f / 3;

bool sameKnot(float a, float b) {
  if (std::abs(double(a - b)) <= 1e-5) return true;
  return std::abs(double((a - b) / (std::abs(a) > std::abs(b) ? a : b))) <= 1e-8;
}

// What elimination divides by, row after row. It settles within a few rows.
constexpr auto kEliminated = [] {
  std::array<float, 16> factors{0.25f};
  for (size_t i = 1; i < factors.size(); ++i) factors[i] = 1 / (4 - factors[i - 1]);
  return factors;
}();
float eliminated(size_t row) { return kEliminated[std::min(row, kEliminated.size() - 1)]; }

std::unique_ptr<float[]> allocate(size_t count) { return std::unique_ptr<float[]>(new (std::nothrow) float[count]()); }

int evaluateInto(const BSplineCurve& curve, float u, DeBoorResult& result) {
  size_t k, s;
  if (const int code = bsplineFindKnotSpan(curve, u, k, s)) return code;
  const size_t dim = curve.dim, deg = curve.deg;
  result.k = k;
  result.s = s;
  result.dim = dim;
  result.u = u = sameKnot(curve.knots[k], u) ? curve.knots[k] : u;
  result.h = s > deg ? 0 : deg - s;

  const bool on_joint = s == curve.order;
  const bool at_end = k == deg || k == curve.nKnots - 1;
  result.nPoints = on_joint ? (at_end ? 1 : 2) : (result.h + 1) * (result.h + 2) / 2;
  result.points = allocate(result.nPoints * dim);
  if (!result.points) return kBSplineNoMemory;
  float* points = result.points.get();
  result.resultPoint = points + (result.nPoints - 1) * dim;

  const size_t first = on_joint ? (k == deg ? 0 : k - curve.order) : k - deg;
  const size_t copied = on_joint ? result.nPoints : result.h + 1;
  std::copy_n(curve.ctrlp.get() + first * dim, copied * dim, points);
  if (on_joint) return 0;

  const float* read = points;
  float* write = points + copied * dim;
  for (size_t level = 1; level <= result.h; ++level, read += dim) {
    for (size_t i = first + level; i <= k - s; ++i, read += dim) {
      const float a = (u - curve.knots[i]) / (curve.knots[i + deg + 1 - level] - curve.knots[i]);
      for (size_t d = 0; d < dim; ++d) *write++ = (1 - a) * read[d] + a * read[d + dim];
    }
  }
  return 0;
}

}  // namespace

const char* bsplineErrorString(int code) {
  switch (code) {
    case kBSplineNoMemory:
      return "malloc failed";
    case kBSplineNoDimension:
      return "dim == 0";
    case kBSplineTooFewPoints:
      return "deg >= #ctrlp";
    case kBSplineUndefinedHere:
      return "spline is undefined at given u";
    case kBSplineMultiplicity:
      return "s > order";
    case kBSplineDecreasingKnots:
      return "decreasing knot vector";
    case kBSplineKnotCount:
      return "unexpected number of knots";
    case kBSplineNotDerivable:
      return "spline is not derivable";
  }
  return "unknown error";
}

int bsplineFindKnotSpan(const BSplineCurve& curve, float u, size_t& k, size_t& s) {
  k = s = 0;
  if (!curve.ctrlp || !std::isfinite(u)) return kBSplineUndefinedHere;
  for (; k < curve.nKnots; ++k) {
    if (sameKnot(curve.knots[k], u)) {
      ++s;
    } else if (curve.knots[k] > u) {
      break;
    }
  }
  if (s > curve.order) return kBSplineMultiplicity;
  if (k <= curve.deg || (k == curve.nKnots && s == 0) || k > curve.nKnots - curve.order + s) {
    return kBSplineUndefinedHere;
  }
  --k;
  return 0;
}

int bsplineSetupKnots(BSplineCurve& curve, BSplineKnotType type, float min, float max) {
  const size_t count = curve.nKnots, order = curve.order;
  if (count < 2 * order) return kBSplineTooFewPoints;
  if (type == BSplineKnotType::Beziers && count % order != 0) return kBSplineKnotCount;
  if (min > max || sameKnot(min, max)) return kBSplineDecreasingKnots;
  // Equal steps from `first` to `last`, each value `group` times, the ends as often as it takes.
  auto spread = [&](size_t before, size_t group, size_t steps) {
    const float step = (max - min) / float(steps);
    for (size_t i = 0; i < count; ++i) {
      const size_t at = i < before ? 0 : (i - before) / group;
      curve.knots[i] = at >= steps ? max : min + float(at) * step;
    }
  };
  switch (type) {
    case BSplineKnotType::Uniform:
      spread(0, 1, count - 1);
      break;
    case BSplineKnotType::Clamped:
      spread(curve.deg, 1, count - 1 - 2 * curve.deg);
      break;
    case BSplineKnotType::Beziers:
      spread(0, order, count / order - 1);
      break;
  }
  return 0;
}

int bsplineNew(size_t nCtrlp, size_t dim, size_t deg, BSplineKnotType type, BSplineCurve& curve) {
  curve = {};
  if (dim == 0) return kBSplineNoDimension;
  if (deg >= nCtrlp) return kBSplineTooFewPoints;
  BSplineCurve made{deg, deg + 1, dim, nCtrlp, nCtrlp + deg + 1, nullptr, nullptr};
  made.ctrlp = allocate(nCtrlp * dim + made.nKnots);
  if (!made.ctrlp) return kBSplineNoMemory;
  made.knots = made.ctrlp.get() + nCtrlp * dim;
  if (const int code = bsplineSetupKnots(made, type, 0, 1)) return code;
  curve = std::move(made);
  return 0;
}

int solveTridiagonal(const float* points, size_t count, size_t dim, float* solved) {
  if (dim == 0) return kBSplineNoDimension;
  if (count == 0) return kBSplineTooFewPoints;
  std::copy_n(points, count * dim, solved);
  if (count <= 2) return 0;
  // solved[i - 1] + 4 solved[i] + solved[i + 1] = 6 points[i] between the two ends, which stay.
  const size_t last = count - 2;
  for (size_t d = 0; d < dim; ++d) {
    float* at = solved + d;
    for (size_t i = 1; i <= last; ++i) {
      float right = 6 * at[i * dim] - (i == last ? at[(i + 1) * dim] : 0);
      right -= i == 1 ? at[0] : eliminated(i - 2) * at[(i - 1) * dim];
      at[i * dim] = right;
    }
    at[last * dim] *= eliminated(last - 1);
    for (size_t i = last; i-- > 1;) at[i * dim] = (at[i * dim] - at[(i + 1) * dim]) * eliminated(i - 1);
  }
  return 0;
}

void bezierControls(const float* solved, size_t count, size_t dim, float* controls) {
  auto joint = [&](const float* at, size_t i) {
    if (i == 0 || i == count - 1) return *at;
    return *(at - dim) * kSixth + *at * kTwoThirds + *(at + dim) * kSixth;
  };
  for (size_t i = 0; i + 1 < count; ++i, controls += 4 * dim) {
    for (size_t d = 0; d < dim; ++d) {
      const float* at = solved + i * dim + d;
      const float a = *at, b = *(at + dim);
      controls[d] = joint(at, i);
      controls[dim + d] = a * kTwoThirds + b * kThird;
      controls[2 * dim + d] = a * kThird + b * kTwoThirds;
      controls[3 * dim + d] = joint(at + dim, i + 1);
    }
  }
}

int bsplineInterpolateCubic(const float* points, size_t count, size_t dim, BSplineCurve& curve) {
  curve = {};
  if (dim == 0) return kBSplineNoDimension;
  if (count < 2) return kBSplineTooFewPoints;
  const std::unique_ptr<float[]> solved = allocate(count * dim);
  if (!solved) return kBSplineNoMemory;
  if (const int code = solveTridiagonal(points, count, dim, solved.get())) return code;
  if (const int code = bsplineNew(4 * (count - 1), dim, 3, BSplineKnotType::Beziers, curve)) return code;
  bezierControls(solved.get(), count, dim, curve.ctrlp.get());
  return 0;
}

int bsplineEvaluate(const BSplineCurve& curve, float u, DeBoorResult& result) {
  result = {};
  const int code = evaluateInto(curve, u, result);
  if (code) result = {};
  return code;
}

BSplineCurve BSplineCurve::interpolateCubic(const float* values, size_t count, size_t dim) {
  if (dim == 0) throw std::runtime_error(bsplineErrorString(kBSplineNoDimension));
  if (count % dim != 0) throw std::runtime_error("#points % dim == 0 failed");
  BSplineCurve curve;
  if (const int code = bsplineInterpolateCubic(values, count / dim, dim, curve)) {
    throw std::runtime_error(bsplineErrorString(code));
  }
  return curve;
}

DeBoorResult BSplineCurve::evaluate(float u) const {
  DeBoorResult result;
  if (const int code = bsplineEvaluate(*this, u, result)) throw std::runtime_error(bsplineErrorString(code));
  return result;
}

}  // namespace portrait_ed
