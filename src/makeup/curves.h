// Smooth curves through a few points of a face, as dense lists in pixels, and the cubic equations of template maps.
#pragma once

#include <cstdint>

#include "kit/spline.h"
#include "platform/memory.h"
#include "platform/result.h"

using MkPoint = kit::FloatPoint;  // x, y in image pixels
using MkCurve = MemBlock<MkPoint>;

inline constexpr int kErrorBadPoints = -4;  // another number of points, or points without a curve through them

// Through all points, a sample for about every fourth pixel. Inner points come twice.
Result MK_BuildSplineCurve(TMemHandle memory, const MkPoint* points, int64_t count, MkCurve* out);
// `out` and `coefficients` (x0, x1, x2, y0, y1, y2 of x0 + x1 t + x2 t²) may be null.
// The parabola runs from t = 1/3 at the first point to 2/3 at the last; its list covers 0 to 1 and ends with the last
// point.
Result MK_BuildParabolaCurve3(TMemHandle memory, const MkPoint points[3], MkCurve* out, float coefficients[6]);
// From the first point (t = 0) to the last (1), past the middle one.
Result MK_BuildBezierCurve3(TMemHandle memory, const MkPoint points[3], MkCurve* out, float coefficients[6]);

// Real roots of a x³ + b x² + c x + d; returns how many.
int MK_SolveCubic(float a, float b, float c, float d, float roots[3]);
// The same by steps from a value close to the first root.
int MK_SolveCubicNewton(float a, float b, float c, float d, float start, float roots[3]);
