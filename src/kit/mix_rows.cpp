// Rows chosen from, mixed and lightened.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kit/mix_rows.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include <algorithm>

#include "kit/lanes-inl.h"
#include "kit/rows.h"

HWY_BEFORE_NAMESPACE();
namespace kit {
namespace HWY_NAMESPACE {
namespace {

// Every value stays below 2^16.
HWY_INLINE uint8_t Lightened(uint16_t x, uint16_t reference, uint16_t weight) {
  const auto dark = static_cast<uint16_t>((255 - x) * (255 - (x * reference >> 8)));
  const auto light = static_cast<uint16_t>(255 - (static_cast<uint16_t>(dark + 1 + (dark >> 8)) >> 8));  // dark / 255
  return static_cast<uint8_t>(static_cast<uint16_t>(x * (256 - weight) + light * weight + 128) >> 8);
}

void Lighten(const uint8_t* HWY_RESTRICT reference, const uint8_t* HWY_RESTRICT weights, int32_t strength,
             int64_t count, uint8_t* HWY_RESTRICT samples) {
  const auto all = static_cast<uint16_t>(strength);
  if (weights == nullptr) {
    for (int64_t x = 0; x < count; ++x) samples[x] = Lightened(samples[x], reference[x], all);
  } else {
    for (int64_t x = 0; x < count; ++x)
      samples[x] = Lightened(samples[x], reference[x], static_cast<uint16_t>(all * weights[x] >> 8));
  }
}

void Largest(const uint8_t* a, const uint8_t* b, const uint8_t* c, int64_t count, uint8_t* out) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes)
    hn::StoreU(hn::Max(hn::Max(hn::LoadU(d, a + x), hn::LoadU(d, b + x)), hn::LoadU(d, c + x)), d, out + x);
  for (; x < count; ++x) out[x] = std::max(std::max(a[x], b[x]), c[x]);
}

void Smallest(const uint8_t* a, const uint8_t* b, const uint8_t* c, int64_t count, uint8_t* out) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes)
    hn::StoreU(hn::Min(hn::Min(hn::LoadU(d, a + x), hn::LoadU(d, b + x)), hn::LoadU(d, c + x)), d, out + x);
  for (; x < count; ++x) out[x] = std::min(std::min(a[x], b[x]), c[x]);
}

// Sample k of the cell from a to b.
template <int kFactor>
struct Cell {
  static constexpr int kShift = kFactor == 6 ? 8 : kFactor == 8 ? 3 : kFactor == 4 ? 2 : 1;
  static constexpr int kFirst[6] = {256, 213, 170, 128, 85, 42}, kSecond[6] = {0, 42, 85, 128, 170, 213};
  static constexpr int kHalf = 1 << kShift >> 1;

  static int Mix(int a, int b, int k) {
    if constexpr (kFactor == 6) return (a * kFirst[k] + b * kSecond[k] + kHalf) >> kShift;
    return (a * (kFactor - k) + b * k + kHalf) >> kShift;
  }

  // All samples of the cells between two vectors, one after the other.
  template <typename Take>
  static void Each(V16 a, V16 b, Take take) {
    const D16 d;
    const V16 half = hn::Set(d, kHalf);
    if constexpr (kFactor == 6) {
      take(0, a);
      for (int k = 1; k < 6; ++k) {
        const V16 sum = hn::Add(hn::Mul(a, hn::Set(d, kFirst[k])), hn::Mul(b, hn::Set(d, kSecond[k])));
        take(k, hn::ShiftRight<kShift>(hn::Add(sum, half)));
      }
    } else {
      const V16 step = hn::Sub(b, a);
      V16 sum = hn::Add(hn::ShiftLeft<kShift>(a), half);
      for (int k = 0; k < kFactor; ++k, sum = hn::Add(sum, step)) take(k, hn::ShiftRight<kShift>(sum));
    }
  }
};

template <int kFactor>
void StretchAcross(const uint8_t* HWY_RESTRICT row, int64_t cells, uint8_t* HWY_RESTRICT out) {
  const D16 d;
  const hn::Half<D8> half;
  constexpr int64_t kStep = hn::MaxLanes(D16());
  int64_t i = 0;
  for (; i + kStep <= cells; i += kStep) {
    V16 samples[kFactor];
    Cell<kFactor>::Each(hn::PromoteTo(d, hn::LoadU(half, row + i)), hn::PromoteTo(d, hn::LoadU(half, row + i + 1)),
                        [&samples](int k, V16 v) { samples[k] = v; });
    const auto pair = [&samples](int k) { return hn::Or(samples[2 * k], hn::ShiftLeft<8>(samples[2 * k + 1])); };
    auto* to = reinterpret_cast<uint16_t*>(out + i * kFactor);
    if constexpr (kFactor == 2) hn::StoreU(pair(0), d, to);
    if constexpr (kFactor == 4) hn::StoreInterleaved2(pair(0), pair(1), d, to);
    if constexpr (kFactor == 6) hn::StoreInterleaved3(pair(0), pair(1), pair(2), d, to);
    if constexpr (kFactor == 8) hn::StoreInterleaved4(pair(0), pair(1), pair(2), pair(3), d, to);
  }
  for (; i < cells; ++i)
    for (int k = 0; k < kFactor; ++k)
      out[i * kFactor + k] = static_cast<uint8_t>(Cell<kFactor>::Mix(row[i], row[i + 1], k));
}

template <int kFactor>
void StretchDown(const uint8_t* HWY_RESTRICT upper, const uint8_t* HWY_RESTRICT lower, int64_t count,
                 uint8_t* HWY_RESTRICT out, int64_t pitch) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes) {
    const V8 a = hn::LoadU(d, upper + x), b = hn::LoadU(d, lower + x);
    V16 even[kFactor];
    Cell<kFactor>::Each(Even(a), Even(b), [&even](int k, V16 v) { even[k] = v; });
    Cell<kFactor>::Each(Odd(a), Odd(b), [&](int k, V16 v) { hn::StoreU(Join(even[k], v), d, out + k * pitch + x); });
  }
  for (; x < count; ++x)
    for (int k = 0; k < kFactor; ++k)
      out[k * pitch + x] = static_cast<uint8_t>(Cell<kFactor>::Mix(upper[x], lower[x], k));
}

void Stretch(const uint8_t* row, int64_t cells, int64_t factor, uint8_t* out) {
  if (factor == 2) return StretchAcross<2>(row, cells, out);
  if (factor == 4) return StretchAcross<4>(row, cells, out);
  if (factor == 6) return StretchAcross<6>(row, cells, out);
  StretchAcross<8>(row, cells, out);
}

void StretchBetween(const uint8_t* upper, const uint8_t* lower, int64_t count, int64_t factor, uint8_t* out,
                    int64_t pitch) {
  if (factor == 2) return StretchDown<2>(upper, lower, count, out, pitch);
  if (factor == 4) return StretchDown<4>(upper, lower, count, out, pitch);
  if (factor == 6) return StretchDown<6>(upper, lower, count, out, pitch);
  StretchDown<8>(upper, lower, count, out, pitch);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace kit
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace kit {

HWY_EXPORT(Lighten);
HWY_EXPORT(Largest);
HWY_EXPORT(Smallest);
HWY_EXPORT(Stretch);
HWY_EXPORT(StretchBetween);

void LightenRow(const uint8_t* reference, const uint8_t* weights, int32_t strength, int64_t count, uint8_t* samples) {
  HWY_DYNAMIC_DISPATCH(Lighten)(reference, weights, strength, count, samples);
}
void LargestOfRows(const uint8_t* a, const uint8_t* b, const uint8_t* c, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Largest)(a, b, c, count, out);
}
void SmallestOfRows(const uint8_t* a, const uint8_t* b, const uint8_t* c, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Smallest)(a, b, c, count, out);
}
void StretchCells(const uint8_t* row, int64_t cells, int64_t factor, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Stretch)(row, cells, factor, out);
}
void StretchRows(const uint8_t* upper, const uint8_t* lower, int64_t count, int64_t factor, uint8_t* out,
                 int64_t pitch) {
  HWY_DYNAMIC_DISPATCH(StretchBetween)(upper, lower, count, factor, out, pitch);
}

}  // namespace kit
#endif
