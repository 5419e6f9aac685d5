// What the half-pixel resizers share: the column tables, the taps of a row, and the four row routines.
#pragma once

#include <cmath>
#include <cstdint>

// out[i] = (256 - fx[i]) x source[left[i]] + fx[i] x source[right[i]], at most 65,280.
void RSZ_RowBilinear(const uint8_t* source, uint16_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
                     const uint16_t* fx);
// The left tap for fx up to 127, else the right one.
void RSZ_RowNearest(const uint8_t* source, uint8_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
                    const uint16_t* fx);
// destination[i] = (a[i] x (256 - weight) + b[i] x weight) >> 16; weight 0 to 256.
void RSZ_BlendRows(const uint16_t* a, const uint16_t* b, uint8_t* destination, int32_t count, int32_t weight);
// a for a weight up to 127, else b.
void RSZ_PickRows(const uint8_t* a, const uint8_t* b, uint8_t* destination, int32_t count, int32_t weight);

namespace imgconv {

// Two neighbouring samples and the second one's weight in 1/256.
struct Taps {
  int32_t first, second, weight;
};

// `centre` is the position of the output's middle in source samples, so the first tap lies half a sample before it.
// The caller forms before = centre - 0.5 and after = centre + 0.5, since their rounding differs between resizers.
inline Taps TapsAround(float before, float after, int32_t size) {
  Taps taps;
  taps.first = before < 0 ? 0 : static_cast<int32_t>(before);
  if (taps.first > size - 1) taps.first = size - 1;
  taps.second = after > static_cast<float>(size - 1) ? size - 1 : static_cast<int32_t>(after);
  taps.weight = static_cast<int32_t>(std::fabs((before - static_cast<float>(taps.first)) * 256));
  return taps;
}

inline Taps RowTaps(int32_t row, float scale, int32_t size) {
  const float centre = (static_cast<float>(row) + 0.5f) * scale;
  return TapsAround(centre - 0.5f, centre + 0.5f, size);
}

struct Columns {
  uint16_t *fx, *left, *right;  // one entry a destination column
};

// The plane resizers take a column's position in one fused step, the semi-planar ones round it twice.
enum class Rounding { kOnce, kTwice };
void FillColumns(const Columns& columns, int32_t source_width, int32_t destination_width, Rounding rounding);

// RSZ_RowBilinear for two rows in less time.
void TwoRowsBilinear(const uint8_t* upper, const uint8_t* lower, uint16_t* upper_out, uint16_t* lower_out,
                     int32_t count, const Columns& columns);

// destination[i] is the truncated mean of the samples `step` x i and the next one in both rows.
void MeanOfPairs(const uint8_t* upper, const uint8_t* lower, uint8_t* destination, int32_t count, int32_t step);

}  // namespace imgconv
