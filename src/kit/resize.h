// Sizes: planes, buffers and pictures made smaller or larger. The calls differ in where they take samples and how they
// round, and callers rely on it:
//   BK_PlaneResizeNearest  16.16 steps from 0, rounded down
//   BK_ResizePlaneQ8       8.8 steps from 0; from half a pixel for the nearest column
//   BK_ResizePlaneDouble   16.16 with a rounded step; or bilinear in double precision
//   BK_ResizePlane         the choice for masks: whole factors where they fit, else bilinear
#pragma once

#include "kit/image.h"
#include "kit/thread_pool.h"

// To the destination's size. Mode 0: nearest; 1: bilinear; 2: by a whole factor, where there is one, else bilinear.
Result BK_ResizePlane(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* source, BK_Plane* destination,
                      int32_t mode);
Result BK_PlaneResizeNearest(const BK_Plane* source, BK_Plane* destination);  // with the rectangle
Result BK_PlaneResizeBilinear(TMemHandle memory, const BK_Plane* source, BK_Plane* destination);
// By a factor of 2, 4, 6 or 8, linear. Source pixel i lands on pixel factor * i.
Result BK_PlaneUpsampleInt(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* source, BK_Plane* destination,
                           int64_t factor);

// Bytes: mode 0 nearest, 1 bilinear. 16-bit signed: mode 2, linear, twice or four times as large.
Result BK_ResizeBuffer(TMemHandle memory, const BK_Buffer* source, BK_Buffer* destination, int32_t mode);

// Mode 0: nearest; 1: bilinear; 2 (only smaller): the mean of the largest and the middle pixel of each block.
void BK_ResizePlaneQ8(const uint8_t* source, int64_t source_pitch, int64_t source_width, int64_t source_height,
                      uint8_t* destination, int64_t destination_pitch, int64_t destination_width,
                      int64_t destination_height, uint32_t mode);
// Mode 0: nearest; 1: bilinear.
void BK_ResizePlaneDouble(const uint8_t* source, int64_t source_pitch, int64_t source_width, int64_t source_height,
                          uint8_t* destination, int64_t destination_pitch, int64_t destination_width,
                          int64_t destination_height, uint32_t mode);

// A picture by whole factors, into a destination of the reduced size. It is kKitYuv for every colour source, except
// that kKitYuyv may stay kKitYuyv. A kKitYuv source goes into any format. With factors 1 and 1: a frame into
// kKitYuv and back.
void BK_DownscaleImage(const BK_Image* source, BK_Image* destination, int64_t factor_x, int64_t factor_y);
// The luma of a grey or YUV picture, the nearest pixel each.
Result BK_ResampleLumaNearest(const BK_Image* image, uint8_t* destination, int64_t pitch, int64_t width,
                              int64_t height);
