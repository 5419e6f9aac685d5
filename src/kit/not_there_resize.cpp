/*
 * Defines the resize functions without any scaling: those that return a Result report
 * kErrorNotThere, and the output buffers keep their old content.
 */
#include "kit/resize.h"

Result BK_ResizePlane(TMemHandle, BK_ThreadPool*, const BK_Plane*, BK_Plane*, int32_t) { return kErrorNotThere; }
Result BK_PlaneResizeNearest(const BK_Plane*, BK_Plane*) { return kErrorNotThere; }
Result BK_PlaneResizeBilinear(TMemHandle, const BK_Plane*, BK_Plane*) { return kErrorNotThere; }
Result BK_PlaneUpsampleInt(TMemHandle, BK_ThreadPool*, const BK_Plane*, BK_Plane*, int64_t) { return kErrorNotThere; }
Result BK_ResizeBuffer(TMemHandle, const BK_Buffer*, BK_Buffer*, int32_t) { return kErrorNotThere; }
// With no return value there is nothing to tell the caller that the output bytes are still the
// ones from before the call.
void BK_ResizePlaneQ8(const uint8_t*, int64_t, int64_t, int64_t, uint8_t*, int64_t, int64_t, int64_t, uint32_t) {}
void BK_ResizePlaneDouble(const uint8_t*, int64_t, int64_t, int64_t, uint8_t*, int64_t, int64_t, int64_t, uint32_t) {}
void BK_DownscaleImage(const BK_Image*, BK_Image*, int64_t, int64_t) {}
Result BK_ResampleLumaNearest(const BK_Image*, uint8_t*, int64_t, int64_t, int64_t) { return kErrorNotThere; }
