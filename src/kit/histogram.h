// Statistics: histograms of luma (of the mean of B, G, R for packed colours), Otsu's threshold, median, largest.
#pragma once

#include "kit/image.h"

inline constexpr int kErrorEmptyHistogram = -701;

// About 230,400 samples at most, on a regular grid.
Result BK_ImageHistogram(const BK_Image* image, uint32_t histogram[256]);
// Only pixels whose mask value is at least `minimum`. The mask has the picture's size divided by k; every k-th pixel of
// every k-th row counts.
Result BK_MaskedHistogram(const BK_Image* image, const BK_Plane* mask, int64_t k, uint32_t histogram[256],
                          int64_t minimum);

struct BK_OtsuResult {
  uint32_t threshold;      // the last value of the dark class
  uint32_t mean0, mean1;   // of the dark and the bright class
  float weight0, weight1;  // share of the samples in each
  float score;
};
// One value only: threshold 120 and zeros. kErrorEmptyHistogram without samples.
Result BK_OtsuThreshold(const uint32_t histogram[256], BK_OtsuResult* out);

// The element of rank n / 2; reorders the array. `code` is kit::kU8 or kit::kU16; -1 for others.
int64_t BK_SelectMedian(void* values, int64_t n, int32_t code);
// Index of the first largest kit::kU16 element; -1 for other codes.
int64_t BK_ArgMax(const void* values, int64_t n, int32_t code);
