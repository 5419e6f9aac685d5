/*
 * Multiplies one input with many rows of weights, four rows at once and the remaining ones singly,
 * through code built for each Highway target and picked at run time. Rows keeps eight running sums
 * for each row over all planes, plus a separate sum for what is left of each plane, and joins them
 * at the end.
 */
#include "nn/cpu/dots.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "nn/cpu/dots.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace nncpu {
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using D = hn::CappedTag<float, 8>;
using V = hn::Vec<D>;
// The tag is capped at 8 lanes, so longer vectors do not change the number of sums: one vector of
// 8 or two of 4.
constexpr int kVectors = 8 / hn::MaxLanes(D());  // that hold the eight sums

// Several rows at a time, so that their sums need not wait for each other.
template <int kRows>
void Rows(const float* in, int64_t c, int64_t pitch, int64_t count, const float* weights, const float* start,
          float* out) {
  const D d;
  constexpr int64_t N = hn::MaxLanes(D());
  // A plane of 10 values gives whole = 8 and leaves 2 for the single sums. Row r of the weights
  // lies r * length further on.
  const int64_t length = c * count, whole = count / 8 * 8;
  V sum[kRows][kVectors];
  float rest[kRows];
#pragma GCC unroll 8
  for (int r = 0; r < kRows; ++r) {
    rest[r] = start != nullptr ? start[r] : 0.0f;
#pragma GCC unroll 2
    for (int v = 0; v < kVectors; ++v) sum[r][v] = hn::Zero(d);
  }
  for (int64_t i = 0; i < c; ++i, in += pitch, weights += count) {
    for (int64_t j = 0; j < whole; j += 8) {
#pragma GCC unroll 8
      for (int r = 0; r < kRows; ++r) {
#pragma GCC unroll 2
        for (int v = 0; v < kVectors; ++v)
          sum[r][v] =
              hn::MulAdd(hn::LoadU(d, in + j + v * N), hn::LoadU(d, weights + r * length + j + v * N), sum[r][v]);
      }
    }
    for (int64_t j = whole; j < count; ++j) {
#pragma GCC unroll 8
      for (int r = 0; r < kRows; ++r) rest[r] += in[j] * weights[r * length + j];
    }
  }
  HWY_ALIGN float lane[8];
  for (int r = 0; r < kRows; ++r) {
    for (int v = 0; v < kVectors; ++v) hn::Store(sum[r][v], d, lane + v * N);
    // Folds the upper four sums onto the lower four in a fixed order, whatever the vector length,
    // because rounding depends on it.
    for (int j = 0; j < 4; ++j) lane[j] += lane[j + 4];
    out[r] = rest[r] + ((lane[0] + lane[1]) + (lane[2] + lane[3]));
  }
}

void Planes(const float* in, int64_t c, int64_t pitch, int64_t count, const float* weights, const float* start,
            float* out, int64_t outputs) {
  constexpr int kRows = 4;
  int64_t i = 0;
  // A null start must stay null, as Rows tests it to begin at 0.
  const auto from = [&](int64_t row) { return start != nullptr ? start + row : nullptr; };
  for (; i + kRows <= outputs; i += kRows) Rows<kRows>(in, c, pitch, count, weights + i * c * count, from(i), out + i);
  for (; i < outputs; ++i) Rows<1>(in, c, pitch, count, weights + i * c * count, from(i), out + i);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace nncpu
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace nncpu {

HWY_EXPORT(Planes);

void DotPlanes(const float* in, int64_t c, int64_t pitch, int64_t count, const float* weights, const float* start,
               float* out, int64_t outputs) {
  HWY_DYNAMIC_DISPATCH(Planes)(in, c, pitch, count, weights, start, out, outputs);
}

}  // namespace nncpu
#endif
