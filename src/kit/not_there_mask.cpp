/*
 * Defines the mask and rectangle functions without any work behind them, so planes and rectangles
 * passed in stay as they were. Those that return a Result report kErrorNotThere; the void ones
 * give no sign to the caller. Rectangles come back value-initialised.
 */
#include "kit/mask.h"

// The rectangle keeps its old bounds, so a caller can't count on it being clipped after this call.
void BK_RectClip(BK_Rect*, int64_t, int64_t, int64_t, int64_t) {}
BK_Rect BK_RectUnion(const BK_Rect*, const BK_Rect*) { return {}; }
BK_Rect BK_RectIntersect(const BK_Rect*, const BK_Rect*) { return {}; }
Result BK_PlaneCopy(const BK_Plane*, BK_Plane*) { return kErrorNotThere; }
void BK_PlaneFill(BK_Plane*, uint8_t) {}
Result BK_MaskMultiply(const BK_Plane*, const BK_Plane*, BK_Plane*) { return kErrorNotThere; }
Result BK_MaskCurveUp(BK_Plane*) { return kErrorNotThere; }
void BK_MaskSubtract(const BK_Plane*, const BK_Plane*, BK_Plane*) {}
void BK_MaskMax(const BK_Plane*, const BK_Plane*, BK_Plane*) {}
void BK_MaskMin(const BK_Plane*, const BK_Plane*, BK_Plane*) {}
Result BK_MaskMaxScaled(const BK_Plane*, const BK_Plane*, BK_Plane*, int64_t) { return kErrorNotThere; }
void BK_MaskReplaceValue(BK_Plane*, uint8_t, uint8_t) {}
void BK_MaskBoundingRect(BK_Plane*) {}
BK_Rect BK_BoundingRectNotValue(const BK_Plane*, uint8_t) { return {}; }
Result BK_DilateSquare(TMemHandle, const BK_Plane*, BK_Plane*, int64_t) { return kErrorNotThere; }
Result BK_ErodeSquare(TMemHandle, const BK_Plane*, BK_Plane*, int64_t) { return kErrorNotThere; }
Result BK_DilateCross(TMemHandle, const BK_Plane*, BK_Plane*, int64_t) { return kErrorNotThere; }
// Returns 0 and changes no sample, whatever the start position and values are.
int64_t BK_FloodFill(BK_Plane*, int64_t, int64_t, uint8_t, uint8_t, uint64_t*, int64_t) { return {}; }
Result BK_FillPolygonMask(TMemHandle, BK_Plane*, const BK_Point*, int32_t, uint8_t) { return kErrorNotThere; }
