// The points of a tv::Mat. Throws ErrorCode::AssertionFailed for a matrix that isn't of floats, two columns, without
// gaps and with enough rows.
#pragma once

#include "portrait_ed/types.h"
#include "tv/tv.h"

namespace portrait_ed {

Point2f* pointsOf(tv::Mat& matrix, int rows);
const Point2f* pointsOf(const tv::Mat& matrix, int rows);
// The same for one column of values.
float* valuesOf(const tv::Mat& matrix, int rows);

}  // namespace portrait_ed
