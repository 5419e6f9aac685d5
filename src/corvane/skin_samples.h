// Samples of a face's skin colour, and the part of a skin mask that belongs to a face. Colours are Y << 16 | U << 8 |
// V.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"

inline constexpr int kErrorNoSkinSample = -1001;
inline constexpr int kErrorNoRegion = -1003;

// The caller's arrays; 256 entries are enough for every face.
struct BK_SampleList {
  uint16_t (*positions)[2];  // x, y
  uint32_t* colours;
  int64_t count;
};

// Ascending; keys move with their samples.
void BK_SortSamplesByKey(BK_SampleList* samples, int64_t* keys);
// Skin-coloured points of a grid in `rect`, which loses `margin` sixteenths on every side.
Result BK_CollectSkinSamples(const BK_Image* image, const int32_t rect[4], BK_SampleList* out, int64_t margin);
// Median luma, most frequent chroma. 0 without samples or memory.
uint32_t BK_RepresentativeColour(TMemHandle memory, const uint32_t* colours, int64_t count);
// Drops the samples that lie far from the reference colour.
Result BK_TrimSampleOutliers(TMemHandle memory, uint32_t reference, BK_SampleList* samples, int64_t spacing);

// Keeps the regions of `source` that touch the middle of the face. `face` in mask pixels.
Result BK_KeepFaceConnectedMask(TMemHandle memory, const BK_Plane* source, BK_Plane* destination,
                                const int32_t face[4]);
