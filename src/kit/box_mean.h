// Means over a square window, at a cost that does not depend on its size. The picture's edge repeats outside, except in
// the clipped form. The calls round differently, and callers rely on it:
//   BK_BoxMeanParallel, BK_BoxMeanBuffer   rounded
//   BK_BoxMean8, BK_BoxMeanPaddedParallel  truncated, and one less on flat areas but for a stripe's first row
//   BK_BoxMeanClipped, BK_SmoothMaskRect   rounded; take the window's side, not its radius
//   MK_BoxMeanPlane                        truncated; outside the plane lies 0, so edges fade
//   BK_BoxMean32                           signed, truncated toward zero
// Source and destination may be the same pixels. Windows larger than the picture: 0, nothing done.
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

Result BK_BoxMeanParallel(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* source, BK_Plane* destination,
                          int64_t radius);
// 8-bit and 16-bit elements; these also with windows larger than the buffer.
Result BK_BoxMeanBuffer(TMemHandle memory, BK_ThreadPool* pool, const BK_Buffer* source, BK_Buffer* destination,
                        int64_t radius);
// BK_BoxMeanParallel for two 8-bit buffers.
Result BK_BoxFilterBuffer(TMemHandle memory, BK_ThreadPool* pool, const BK_Buffer* source, BK_Buffer* destination,
                          int64_t radius);
// One pitch for source and destination. The second one also takes windows larger than the picture.
Result BK_BoxMean8(TMemHandle memory, const uint8_t* source, int32_t pitch, int32_t width, int32_t height,
                   uint8_t* destination, int32_t radius);
Result BK_BoxMeanPaddedParallel(TMemHandle memory, BK_ThreadPool* pool, const uint8_t* source, uint8_t* destination,
                                int32_t pitch, int32_t width, int32_t height, int32_t radius);

// A window of `side` x `side` pixels, clipped to the picture. Both codes are kit::kU8.
Result BK_BoxMeanClipped(TMemHandle memory, const uint8_t* source, int64_t source_pitch, int64_t source_code,
                         uint8_t* destination, int64_t destination_pitch, int64_t destination_code, int64_t width,
                         uint32_t height, uint32_t side);
// BK_BoxMeanClipped inside the mask's rectangle, which grows by half a window first.
Result BK_SmoothMaskRect(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t side);

// Pixel (x, y) becomes the mean from (x - side / 2, y - side / 2) on. One less on flat areas, unless the side is a
// power of two. Both planes have one size.
Result MK_BoxMeanPlane(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t side);

// Dense rows. A window's sum must fit into 32 bits.
Result BK_BoxMean32(TMemHandle memory, const int32_t* source, int32_t width, int32_t height, int32_t* destination,
                    int32_t radius);

// Sums of everything left of and above each sample (and of the squares, unless null): (height + 1) rows of
// `table_stride` entries, row 0 and column 0 are 0. kit::kU8 or kit::kS8; sums wrap around.
void BK_IntegralImage(const uint8_t* source, uint32_t source_pitch, int32_t code, uint32_t* sums, uint32_t* square_sums,
                      int64_t table_stride, int64_t width, int64_t height);
