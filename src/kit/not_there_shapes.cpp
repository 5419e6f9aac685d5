/*
 * Defines the mask growing and shape drawing functions without touching a sample. Growing and
 * spreading report kErrorNotThere, so a caller can stop there.
 */
#include "kit/shapes.h"

Result BK_GrowMaskValue(TMemHandle, uint8_t*, int64_t, int64_t, int64_t, int64_t, int64_t, uint8_t) {
  return kErrorNotThere;
}
Result BK_SpreadMaskValue(TMemHandle, uint8_t*, int64_t, int64_t, int64_t, int64_t, int64_t, uint8_t) {
  return kErrorNotThere;
}
Result BK_SpreadMaskValue2(TMemHandle, uint8_t*, int64_t, int64_t, int64_t, int64_t, int64_t, uint8_t) {
  return kErrorNotThere;
}
Result BK_GrowMaskNonValue(TMemHandle, uint8_t*, int64_t, int64_t, int64_t, int64_t, int64_t, uint8_t) {
  return kErrorNotThere;
}
// The drawing functions from here on return nothing, so an untouched mask looks to the caller the
// same as a finished one.
void BK_DrawLine(uint8_t*, int64_t, int64_t, int64_t, uint8_t, BK_Point, BK_Point) {}
void BK_FillPolygon(uint8_t*, int64_t, int64_t, int64_t, const BK_Point*, int64_t, uint8_t, uint8_t) {}
void BK_FillDisc(uint8_t*, int64_t, int64_t, int64_t, BK_Point, int64_t, uint8_t) {}
void BK_FillEllipse(uint8_t*, int64_t, int64_t, int64_t, const BK_Point[4], uint8_t) {}
void BK_FillCircleThrough3(uint8_t*, int64_t, int64_t, int64_t, BK_Point, BK_Point, BK_Point, uint8_t) {}
