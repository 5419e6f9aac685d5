// Turning and scaling in fixed point: single points, planes and pictures; and how bright a picture is around two eyes.
#pragma once

#include <cstdint>

#include "kit/mk_image.h"

struct MkFixedTransform {  // 16.16
  int64_t sin = 0, cos = 0x10000, scale = 0x10000, inverse = 0x10000;
};

kit::Point MK_TransformPoint(int64_t x, int64_t y, const MkFixedTransform& t);         // turns, then scales
kit::Point MK_InverseTransformPoint(int64_t x, int64_t y, const MkFixedTransform& t);  // and back
MkRect MK_TransformRectBounds(const MkRect& rect, const MkFixedTransform& t);  // the way back, around all corners

// The whole turned plane; 0 where the source has nothing. `source` may be the plane that `out` owns.
Result MK_RotatePlane(TMemHandle memory, const MkPlane* source, const MkFixedTransform& t, OwnedPlane* out);
// In place, around the middle; `fill` (as MK_SetPixel takes it) where the source has nothing.
Result MK_RotateImage(TMemHandle memory, MkImage* image, int64_t sin, int64_t cos, uint32_t fill);

// Mean luma beside two irises, 0 to 255. 100 for an eye without pixels to measure, 200 for formats without luma.
int64_t MK_MeanEyeLuma(const MkImage* image, const MkMask irises[2], const MkFixedTransform& t);
