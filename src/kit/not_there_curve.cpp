#include "kit/curve.h"

Result BK_SampleQuadCurve3(TMemHandle, const BK_Point*, int64_t, BK_PointList*) { return kErrorNotThere; }
Result BK_SampleSplineCurve(TMemHandle, const BK_Point*, int64_t, BK_PointList*, int64_t) { return kErrorNotThere; }
void BK_FreeCurvePoints(TMemHandle, BK_PointList*) {}
Result BK_SolveTridiagonal(TMemHandle, float*, int64_t, const BK_Tridiagonal*) { return kErrorNotThere; }
