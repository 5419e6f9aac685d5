#include "kit/edges.h"

void BK_SobelGradients(const uint8_t*, int64_t, int16_t*, int16_t*, int64_t, uint16_t*, int64_t, int64_t, int64_t,
                       uint32_t*, uint32_t*, uint32_t*) {}
Result BK_DetectEdges(TMemHandle, const uint8_t*, int64_t, const uint8_t*, int64_t, uint8_t*, int64_t, uint8_t*,
                      int64_t, int64_t, int64_t, int64_t, int64_t) {
  return kErrorNotThere;
}
