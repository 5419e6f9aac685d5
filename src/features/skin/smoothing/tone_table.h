// Smoothing by a table: a pixel darker than its neighbourhood is lifted towards it, others hardly change. A tone curve
// for the whole picture is folded in.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "kit/thread_pool.h"

// Entries [neighbourhood][pixel], 256 each.
using SkinSoftenTable = uint8_t[256][256];

namespace skin_soften {

// How much of itself a pixel keeps against its lifted value, in 255ths: [pixel][neighbourhood], from data/tables. Null
// when the table is not compiled in.
const uint8_t (*LutWeights())[256];

}  // namespace skin_soften

// Lifts the values around `middle` by up to 40 levels at level 100 and lowers the darkest by up to -`dark` levels.
void SkinSoften_BuildLiftCurve(uint8_t curve[256], int32_t dark, int32_t middle, int64_t level);

// `brightness` and `shadow_depth` shape the tone curve. All three 0: the table is not written.
Result SkinSoften_BuildLut2D(TMemHandle memory, int64_t level, int64_t brightness, int64_t shadow_depth,
                             SkinSoftenTable table);

namespace skin_soften {

// Looks up every pixel of `luma`, in place, with its neighbourhood at 1 / 2^shift (0 to 2) of the size.
void ApplyLut2D(BK_ThreadPool* pool, const SkinSoftenTable table, const BK_Plane& neighbourhood, int64_t shift,
                const BK_Plane& luma);

}  // namespace skin_soften

// The whole: finds the neighbourhoods, builds the table and applies it, in place. Kind 0 compares with a box mean at a
// quarter of the size, kind 1 with an edge-preserving mean at half size, any other with one at a quarter.
Result SkinSoften_LutSmooth(TMemHandle memory, BK_ThreadPool* pool, BK_Plane* luma, int64_t level, int64_t brightness,
                            int64_t shadow_depth, int64_t kind);
// The same with a table of the caller's, and a box mean over 26 pixels. `mask` (may be null) weakens it; it has 1/scale
// of luma's size, scale being rounded up to a power of two.
Result SkinSoften_LocalMeanLut(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* mask, int64_t scale,
                               const SkinSoftenTable table, BK_Plane* luma);
