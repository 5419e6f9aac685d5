// Tone curves applied to a whole picture.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

// Every luma sample of a grey or YUV picture.
Result SkinTone_ApplyLumaLut(TMemHandle memory, BK_ThreadPool* pool, const BK_Image& image, const uint8_t lut[256]);

// Lifts the middle tones by `brightness` and sets the black point by `shadow_depth`, 0 to 100 each.
Result SkinTone_LumaCurvePass(TMemHandle memory, BK_ThreadPool* pool, const BK_Image& frame, int64_t brightness,
                              int64_t shadow_depth);
