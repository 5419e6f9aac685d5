#include "kit/guided_filter.h"

Result BK_GuidedFilter(TMemHandle, const BK_Image*, const BK_Image*, BK_Image*, int32_t, int32_t, float) {
  return kErrorNotThere;
}
Result BK_GuidedFilterBlend(TMemHandle, const BK_Image*, const BK_Image*, BK_Image*, int32_t, int32_t, float, int32_t) {
  return kErrorNotThere;
}
Result BK_GuidedFilterBuffers(TMemHandle, const BK_Buffer*, const BK_Buffer*, BK_Buffer*, int32_t, int32_t, float,
                              int32_t) {
  return kErrorNotThere;
}
Result BK_FastGuidedFilterB(TMemHandle, const BK_Buffer*, const BK_Plane*, const BK_Buffer*, BK_Buffer*, int64_t,
                            int64_t, int64_t, float) {
  return kErrorNotThere;
}
Result BK_FastGuidedFilterA(TMemHandle, const BK_Plane*, const BK_Plane*, const BK_Plane*, BK_Plane*, int64_t, int64_t,
                            int64_t, float) {
  return kErrorNotThere;
}
Result BK_RecursiveEdgeFilter(TMemHandle, BK_ThreadPool*, BK_Buffer*, float, float) { return kErrorNotThere; }
