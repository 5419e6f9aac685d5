// Points and the maps between them.
#pragma once

#include "kit/image.h"
#include "kit/spline.h"
#include "platform/result.h"

// The map (x, y) -> (a x + b y + c, d x + e y + f) that carries from[i] to to[i]. -2 for points on one line.
Result BK_AffineFromTriangles(const BK_Point to[3], const BK_Point from[3], float out[6]);
Result BK_AffineFromTriangles(const kit::FloatPoint to[3], const kit::FloatPoint from[3], float out[6]);
