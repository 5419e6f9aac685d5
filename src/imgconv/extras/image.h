// Small routines on 8-bit planes. Results: 0; -1 a needed pointer is null; -2 a size that is refused.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

// Two bytes a pixel into two planes. Source rows are 2 x width bytes and destination rows width bytes long, each
// rounded up to a multiple of 4. An odd width also writes the byte behind the last pixel.
int32_t IMG_DeinterleavePairs(const uint8_t* source, int64_t width, int64_t height, uint8_t* first, uint8_t* second);

// Truncated means of 2 x 2 pixels; rows without gaps. -2: a side below 4.
int32_t IMG_Halve2x2(const uint8_t* source, int64_t width, int64_t height, uint8_t* destination);

// Summed-area tables of (height + 1) x (width + 1) entries: values, squares, or both; either may be null. Entries wrap.
// U32: pitches count for a table of sums alone; with squares, source and tables have no gaps. U64: never gaps.
int32_t IMG_IntegralU32(const uint8_t* source, uint32_t width, uint32_t height, uint32_t source_pitch, uint32_t* sum,
                        uint32_t sum_pitch, uint32_t* squares);
int32_t IMG_IntegralU16(const uint8_t* source, uint32_t width, uint32_t height, uint32_t source_pitch, uint16_t* sum,
                        uint32_t sum_pitch, uint32_t* squares, uint32_t squares_pitch);
int32_t IMG_IntegralU64(const uint8_t* source, int64_t width, int64_t height, uint64_t* sum, uint64_t* squares);

struct IMG_ChannelSet {
  ImageDesc* channel[3];  // one 8-bit plane each
};

// Marks what differs in `c` from both other frames: the largest over the channels of min(|a - c|, |b - c|). Overwrites
// `a`. Size and pitch are those of b's first channel.
int32_t IMG_ThreeFrameDiff(IMG_ChannelSet* a, IMG_ChannelSet* b, IMG_ChannelSet* c, ImageDesc* destination);

int32_t IMG_OrPlanes(const uint8_t* a, const uint8_t* b, uint8_t* destination, int32_t width, uint32_t height,
                     int32_t a_pitch, int32_t b_pitch, int32_t destination_pitch);
