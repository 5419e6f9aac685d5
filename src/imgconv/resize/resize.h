// The resizers: 8-bit planes, semi-planar 4:2:0 frames, and both by format and row range.
//
// A sample sits in the middle of its pixel. Bilinear results are truncated, so a constant plane stays constant and an
// equal size is a copy. The caller lends a work area, sized by the destination's width, and may use one for many calls;
// source and destination do not overlap. Results: 0 done; -1 a null pointer; -2 a work area too small or a size or
// format that is refused. After a refusal nothing is written.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

// Work area: 10 x destination_width bytes.
int32_t RSZ_ResizePlaneBilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                int32_t source_height, int32_t source_pitch, uint8_t* destination,
                                int32_t destination_width, int32_t destination_height, int32_t destination_pitch);
int32_t RSZ_ResizePlaneNearest(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                               int32_t source_height, int32_t source_pitch, uint8_t* destination,
                               int32_t destination_width, int32_t destination_height, int32_t destination_pitch);

// Semi-planar 4:2:0 in either chroma order, to an even width: luma bilinear, chroma by the nearest pair. The format
// codes are not read; a chroma pitch of 0 means the luma pitch. Work area: 18 x destination width.
int32_t RSZ_ResizeSemiPlanar(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination);
int32_t RSZ_ResizeSemiPlanarAlt(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination);

// Grey (0x701) or 0x802, rows `first_row` to `end_row` - 1 of the destination; whole row pairs for 0x802. Mode 2 takes
// the nearest sample, every other one is bilinear. Work area: 12 x destination width, or null to have one allocated.
int32_t RSZ_ResizeImageByFormat(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination,
                                int32_t mode, int32_t first_row, int32_t end_row);

// What the former chooses from, for the whole row range. Work area: 10 x width for grey, 12 x for semi-planar.
int32_t RSZ_ResizeGreyRowsNearest(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination,
                                  int32_t first_row, int32_t end_row);
int32_t RSZ_ResizeGreyRowsBilinear(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination,
                                   int32_t first_row, int32_t end_row);
int32_t RSZ_ResizeSemiPlanarRowsNearest(void* work, int32_t work_size, const ImageDesc* source,
                                        const ImageDesc* destination, int32_t first_row, int32_t end_row);
int32_t RSZ_ResizeSemiPlanarRowsBilinear(void* work, int32_t work_size, const ImageDesc* source,
                                         const ImageDesc* destination, int32_t first_row, int32_t end_row);
