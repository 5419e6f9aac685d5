// Rows of samples, as fast as the processor has vectors for. These functions know pixels and nothing else: no formats,
// no pitches, no threads. What they must equal is written out in the tests.
#pragma once

#include <cstdint>

namespace kit {

// ---- Strips: colours in short planes ------------------------------------------------------------------------------

inline constexpr int64_t kStripPixels = 512;

// Components of up to kStripPixels pixels. Functions on whole strips may touch everything up to the next multiple
// of 64.
struct Strip {
  alignas(64) uint8_t samples[3][kStripPixels];
};

// A chroma sample for every two pixels.
struct SharedChroma {
  alignas(64) uint8_t u[kStripPixels / 2], v[kStripPixels / 2];
};

void YuvToRgb(Strip* strip, int64_t count);
// The strip comes with luma alone.
void YuvToRgb(const SharedChroma& chroma, int64_t count, Strip* strip);
void RgbToYuv(Strip* strip, int64_t count);
// Two rows of colours to luma and to one chroma sample for 2 x 2 pixels, rounded once.
struct Luma2Chroma1 {
  alignas(64) uint8_t luma[2][kStripPixels];
  SharedChroma chroma;
};
void RgbToYuv420(const Strip& upper, const Strip& lower, int64_t count, Luma2Chroma1* out);

// Three bytes a pixel, apart and together.
void SplitTriples(const uint8_t* triples, int64_t count, uint8_t* first, uint8_t* second, uint8_t* third);
void JoinTriples(const uint8_t* first, const uint8_t* second, const uint8_t* third, int64_t count, uint8_t* triples);
// Groups of four bytes: out[i] gets byte i of each.
void SplitQuads(const uint8_t* quads, int64_t count, uint8_t* const out[4]);
void JoinQuads(const uint8_t* const in[4], int64_t count, uint8_t* quads);
// Every sample twice.
void Repeat(const uint8_t* samples, int64_t count, uint8_t* out);

// ---- Means --------------------------------------------------------------------------------------------------------

// columns[x] += in[x] - out[x]
void MoveColumns(const uint8_t* in, const uint8_t* out, int64_t count, uint16_t* columns);
// sums[x] = columns[x] + ... + columns[x + side - 1]
void SumWindows(const uint16_t* columns, int64_t side, int64_t count, uint32_t* sums);
void SumWindows(const uint32_t* columns, int64_t side, int64_t count, uint32_t* sums);
// The same sums s as (s * factor + 2^21) >> 22, or as (s * factor) >> 20. Columns are at most 32767.
void MeanWindowsRounded22(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out);
void MeanWindows20(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out);

// Lightens samples, the more the farther `reference` is above 0: x becomes
// x + (255 - (255 - x) * (255 - x * reference / 256) / 255 - x) * weight / 256, for strength * weights / 256 where
// there are weights.
void LightenRow(const uint8_t* reference, const uint8_t* weights, int32_t strength, int64_t count, uint8_t* samples);

// ---- Choices and mixtures -----------------------------------------------------------------------------------------

// Of three rows; `out` may be the first, and the others the same row further on.
void LargestOfRows(const uint8_t* a, const uint8_t* b, const uint8_t* c, int64_t count, uint8_t* out);
void SmallestOfRows(const uint8_t* a, const uint8_t* b, const uint8_t* c, int64_t count, uint8_t* out);
inline void LargerOfRows(const uint8_t* a, const uint8_t* b, int64_t count, uint8_t* out) {
  LargestOfRows(a, b, b, count, out);
}
inline void SmallerOfRows(const uint8_t* a, const uint8_t* b, int64_t count, uint8_t* out) {
  SmallestOfRows(a, b, b, count, out);
}

// factor samples between each neighbour and the next, (a * (factor - k) + b * k + factor / 2) / factor, for cells 0 to
// cells - 1; with factor 6 in 256ths. factor is 2, 4, 6 or 8.
void StretchCells(const uint8_t* row, int64_t cells, int64_t factor, uint8_t* out);
// The same between two rows, into `factor` rows.
void StretchRows(const uint8_t* upper, const uint8_t* lower, int64_t count, int64_t factor, uint8_t* out,
                 int64_t pitch);

}  // namespace kit
