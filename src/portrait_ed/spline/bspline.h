// B-spline curves of any degree through or near points of any dimension, with the whole net of an evaluation.
//
// For a point of a curve through a few landmarks take curve.h: the same curve on the stack, many times as fast.
// Calls answer 0 or a negative code; the members of BSplineCurve throw std::runtime_error with that code's text.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace portrait_ed {

enum BSplineError {
  kBSplineNoMemory = -1,
  kBSplineNoDimension = -2,
  kBSplineTooFewPoints = -3,
  kBSplineUndefinedHere = -4,
  kBSplineMultiplicity = -5,
  kBSplineDecreasingKnots = -6,
  kBSplineKnotCount = -7,
  kBSplineNotDerivable = -8,
};

enum class BSplineKnotType { Uniform = 1, Clamped = 2, Beziers = 3 };

// One evaluation: all levels of de Boor's net, one after the other, the curve's point last.
struct DeBoorResult {
  float u = 0;   // the knot's own value where the asked parameter lies on one
  size_t k = 0;  // last knot not above u
  size_t s = 0;  // how often u stands among the knots
  size_t h = 0;  // levels
  size_t dim = 0;
  size_t nPoints = 0;
  std::unique_ptr<float[]> points;
  const float* resultPoint = nullptr;  // within `points`

  std::vector<float> result() const { return {resultPoint, resultPoint + dim}; }
};

struct BSplineCurve {
  size_t deg = 0;
  size_t order = 0;  // deg + 1
  size_t dim = 0;
  size_t nCtrlp = 0;
  size_t nKnots = 0;               // nCtrlp + order
  std::unique_ptr<float[]> ctrlp;  // nCtrlp x dim floats, the knots behind them
  float* knots = nullptr;          // within `ctrlp`

  // Through count / dim points, given one after the other.
  static BSplineCurve interpolateCubic(const float* values, size_t count, size_t dim);
  // `u` from 0 to 1.
  DeBoorResult evaluate(float u) const;
};

const char* bsplineErrorString(int code);

// A curve with knots over [0, 1]; its control points are 0.
int bsplineNew(size_t nCtrlp, size_t dim, size_t deg, BSplineKnotType type, BSplineCurve& curve);
int bsplineSetupKnots(BSplineCurve& curve, BSplineKnotType type, float min, float max);
int bsplineFindKnotSpan(const BSplineCurve& curve, float u, size_t& k, size_t& s);
// Failures leave an empty record behind.
int bsplineInterpolateCubic(const float* points, size_t count, size_t dim, BSplineCurve& curve);
int bsplineEvaluate(const BSplineCurve& curve, float u, DeBoorResult& result);

// The two steps of an interpolation: `solved` (count x dim) are the points that pull the curve through `points`, and
// `controls` (4 (count - 1) x dim) its chain of cubic Bezier parts.
int solveTridiagonal(const float* points, size_t count, size_t dim, float* solved);
void bezierControls(const float* solved, size_t count, size_t dim, float* controls);

}  // namespace portrait_ed
