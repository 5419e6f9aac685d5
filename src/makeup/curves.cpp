// Not there yet.
#include "makeup/curves.h"

Result MK_BuildSplineCurve(TMemHandle, const MkPoint*, int64_t, MkCurve*) { return kErrorNotThere; }
Result MK_BuildParabolaCurve3(TMemHandle, const MkPoint*, MkCurve*, float*) { return kErrorNotThere; }
Result MK_BuildBezierCurve3(TMemHandle, const MkPoint*, MkCurve*, float*) { return kErrorNotThere; }
int MK_SolveCubic(float, float, float, float, float*) { return 0; }
int MK_SolveCubicNewton(float, float, float, float, float, float*) { return 0; }
