#include "kit/box_mean.h"

Result BK_BoxMeanParallel(TMemHandle, BK_ThreadPool*, const BK_Plane*, BK_Plane*, int64_t) { return kErrorNotThere; }
Result BK_BoxMeanBuffer(TMemHandle, BK_ThreadPool*, const BK_Buffer*, BK_Buffer*, int64_t) { return kErrorNotThere; }
Result BK_BoxFilterBuffer(TMemHandle, BK_ThreadPool*, const BK_Buffer*, BK_Buffer*, int64_t) { return kErrorNotThere; }
Result BK_BoxMean8(TMemHandle, const uint8_t*, int32_t, int32_t, int32_t, uint8_t*, int32_t) { return kErrorNotThere; }
Result BK_BoxMeanPaddedParallel(TMemHandle, BK_ThreadPool*, const uint8_t*, uint8_t*, int32_t, int32_t, int32_t,
                                int32_t) {
  return kErrorNotThere;
}
Result BK_BoxMeanClipped(TMemHandle, const uint8_t*, int64_t, int64_t, uint8_t*, int64_t, int64_t, int64_t, uint32_t,
                         uint32_t) {
  return kErrorNotThere;
}
Result BK_SmoothMaskRect(TMemHandle, const BK_Plane*, BK_Plane*, int64_t) { return kErrorNotThere; }
Result BK_BoxMean32(TMemHandle, const int32_t*, int32_t, int32_t, int32_t*, int32_t) { return kErrorNotThere; }
void BK_IntegralImage(const uint8_t*, uint32_t, int32_t, uint32_t*, uint32_t*, int64_t, int64_t, int64_t) {}
