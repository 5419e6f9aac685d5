// Tone curves of 256 entries.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"

// The identity drawn towards the constant `a` with weight w / 256.
void BK_LinearRampLut(uint8_t a, uint8_t lut[256], int64_t w);
// Moves `pivot` to `target`, with weight w / 256.
void BK_ToneShiftLut(uint8_t target, uint8_t pivot, uint8_t lut[256], int64_t w);
// Bezier curve from p1 to p3, bent towards p2.
Result BK_CurveLut(TMemHandle memory, kit::Point p1, kit::Point p2, kit::Point p3, int32_t lut[256]);
// Smooth curve through at least 3 points (x, y) of rising x. Entries outside their range are 0.
Result BK_SplineLut(TMemHandle memory, const uint32_t (*points)[2], int64_t count, uint8_t lut[256]);
// Brightens by `brightness` and deepens the shadows by `shadow` (0 to 100). The black point comes from the picture's
// histogram with `use_histogram` 1, else it is `base`.
Result BK_HistogramToneCurve(TMemHandle memory, const BK_Image* image, int64_t brightness, int64_t shadow,
                             uint8_t lut[256], int64_t use_histogram, int64_t base);
