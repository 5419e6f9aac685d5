// Dense pixel positions along curves through a few points. The list is freed with BK_FreeCurvePoints.
#pragma once

#include "kit/image.h"

// A quadratic curve; `count` is 3. It passes close to the middle point.
Result BK_SampleQuadCurve3(TMemHandle memory, const kit::Point* points, int64_t count, BK_PointList* out);
// A cubic spline through at least two points, scaled. Inner points come twice.
Result BK_SampleSplineCurve(TMemHandle memory, const kit::Point* points, int64_t count, BK_PointList* out,
                            int64_t scale);
void BK_FreeCurvePoints(TMemHandle memory, BK_PointList* list);

namespace kit {

struct Tridiagonal {
  const float *lower, *diagonal, *upper;
};

}  // namespace kit

// Ten Jacobi sweeps; the solution replaces the right side. n is at least 2.
Result BK_SolveTridiagonal(TMemHandle memory, float* right_side, int64_t n, const kit::Tridiagonal* matrix);
