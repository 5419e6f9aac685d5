#include "kit/histogram.h"

Result BK_ImageHistogram(const BK_Image*, uint32_t[256]) { return kErrorNotThere; }
Result BK_MaskedHistogram(const BK_Image*, const BK_Plane*, int64_t, uint32_t[256], int64_t) { return kErrorNotThere; }
Result BK_OtsuThreshold(const uint32_t[256], BK_OtsuResult*) { return kErrorNotThere; }
int64_t BK_SelectMedian(void*, int64_t, int32_t) { return {}; }
int64_t BK_ArgMax(const void*, int64_t, int32_t) { return {}; }
