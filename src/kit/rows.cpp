#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kit/rows.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include "hwy/highway.h"
#include "kit/rows.h"

HWY_BEFORE_NAMESPACE();
namespace kit {
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using D8 = hn::CappedTag<uint8_t, 32>;
using D16 = hn::Repartition<uint16_t, D8>;
using DS16 = hn::Repartition<int16_t, D8>;
using V8 = hn::Vec<D8>;
using V16 = hn::Vec<D16>;
using VS16 = hn::Vec<DS16>;

constexpr int64_t kLanes = hn::MaxLanes(D8());

VS16 Signed(V16 v) { return hn::BitCast(DS16(), v); }
V16 Words(V8 v) { return hn::BitCast(D16(), v); }
// Bytes are taken two at a time: even ones are the lower bytes of 16-bit lanes, odd ones the upper.
V16 Even(V8 v) { return hn::And(Words(v), hn::Set(D16(), 255)); }
V16 Odd(V8 v) { return hn::ShiftRight<8>(Words(v)); }
V8 Join(V16 even, V16 odd) { return hn::BitCast(D8(), hn::Or(even, hn::ShiftLeft<8>(odd))); }

V16 Clamp(VS16 v) {
  const DS16 d;
  return hn::BitCast(D16(), hn::Min(hn::Max(v, hn::Zero(d)), hn::Set(d, 255)));
}

// ---- Colours ----
// Everything fits into 16 bits: luma has no part below 2^15, so a channel is luma plus a rounded chroma term; and where
// sums are longer, only what lies below their last kept bit is looked at apart.

// (a * first + b * second + 2^14) >> 15
template <int kA, int kB>
VS16 RoundedSum15(VS16 first, VS16 second) {
  const DS16 d;
  const auto a = hn::Set(d, kA), b = hn::Set(d, kB);
  const auto high = hn::Add(hn::MulHigh(hn::Add(first, first), a), hn::MulHigh(hn::Add(second, second), b));
  const auto low_bits = hn::Set(d, 0x7FFF);
  const auto low =
      hn::BitCast(D16(), hn::Add(hn::And(hn::Mul(first, a), low_bits), hn::And(hn::Mul(second, b), low_bits)));
  const auto carry = hn::ShiftRight<1>(hn::Add(hn::ShiftRight<14>(low), hn::Set(D16(), 1)));
  return hn::Add(high, Signed(carry));
}

struct Rgb16 {
  V16 r, g, b;
};

Rgb16 ColoursOf(V16 y, V16 u, V16 v) {
  const DS16 d;
  const VS16 luma = Signed(y), us = hn::Sub(Signed(u), hn::Set(d, 128)), vs = hn::Sub(Signed(v), hn::Set(d, 128));
  // 45941 = 2^15 + 13173, 58065 = 2^15 + 25297
  const VS16 red = hn::Add(vs, hn::MulFixedPoint15(vs, hn::Set(d, 13173)));
  const VS16 blue = hn::Add(us, hn::MulFixedPoint15(us, hn::Set(d, 25297)));
  const VS16 green = RoundedSum15<-11277, -23401>(us, vs);
  return {Clamp(hn::Add(luma, red)), Clamp(hn::Add(luma, green)), Clamp(hn::Add(luma, blue))};
}

void YuvToRgbStrip(Strip* strip, int64_t count) {
  const D8 d;
  for (int64_t x = 0; x < count; x += kLanes) {
    const V8 y = hn::Load(d, strip->samples[0] + x), u = hn::Load(d, strip->samples[1] + x),
             v = hn::Load(d, strip->samples[2] + x);
    const Rgb16 even = ColoursOf(Even(y), Even(u), Even(v)), odd = ColoursOf(Odd(y), Odd(u), Odd(v));
    hn::Store(Join(even.r, odd.r), d, strip->samples[0] + x);
    hn::Store(Join(even.g, odd.g), d, strip->samples[1] + x);
    hn::Store(Join(even.b, odd.b), d, strip->samples[2] + x);
  }
}

// Luma's sum over 2^8: (9798 r + 19235 g + 3736 b) >> 8, with each factor split at 2^8.
V16 Luma256(V16 r, V16 g, V16 b) {
  const auto sum = [&](int red, int green, int blue) {
    const D16 d;
    return hn::Add(hn::Add(hn::Mul(r, hn::Set(d, static_cast<uint16_t>(red))),
                           hn::Mul(g, hn::Set(d, static_cast<uint16_t>(green)))),
                   hn::Mul(b, hn::Set(d, static_cast<uint16_t>(blue))));
  };
  return hn::Add(sum(9798 >> 8, 19235 >> 8, 3736 >> 8), hn::ShiftRight<8>(sum(9798 & 255, 19235 & 255, 3736 & 255)));
}

V16 LumaOf(V16 luma256) { return hn::ShiftRight<7>(hn::Add(luma256, hn::Set(D16(), 64))); }
// 128 * colour - luma's sum over 2^8
VS16 Difference(V16 colour, V16 luma256) { return Signed(hn::Sub(hn::ShiftLeft<7>(colour), luma256)); }

constexpr int16_t kU = 18492, kV = 23372;

template <int16_t kFactor>
V16 ChromaOf(V16 colour, V16 luma256) {
  const DS16 d;
  const auto product = hn::MulHigh(Difference(colour, luma256), hn::Set(d, kFactor));
  return Clamp(hn::Add(hn::ShiftRight<6>(hn::Add(product, hn::Set(d, 32))), hn::Set(d, 128)));
}

void RgbToYuvStrip(Strip* strip, int64_t count) {
  const D8 d;
  for (int64_t x = 0; x < count; x += kLanes) {
    const V8 r = hn::Load(d, strip->samples[0] + x), g = hn::Load(d, strip->samples[1] + x),
             b = hn::Load(d, strip->samples[2] + x);
    const V16 even = Luma256(Even(r), Even(g), Even(b)), odd = Luma256(Odd(r), Odd(g), Odd(b));
    hn::Store(Join(LumaOf(even), LumaOf(odd)), d, strip->samples[0] + x);
    hn::Store(Join(ChromaOf<kU>(Even(b), even), ChromaOf<kU>(Odd(b), odd)), d, strip->samples[1] + x);
    hn::Store(Join(ChromaOf<kV>(Even(r), even), ChromaOf<kV>(Odd(r), odd)), d, strip->samples[2] + x);
  }
}

// The mean of four pixels' chroma terms (difference * factor) >> 7, each split at 2^9.
template <int16_t kFactor>
V16 ChromaMean(const VS16 (&differences)[4]) {
  const DS16 d;
  const auto factor = hn::Set(d, kFactor);
  const auto high = [&](int i) { return hn::MulHigh(differences[i], factor); };
  const auto low = [&](int i) { return hn::ShiftRight<7>(hn::BitCast(D16(), hn::Mul(differences[i], factor))); };
  const V16 rest = hn::ShiftRight<9>(hn::Add(hn::Add(low(0), low(1)), hn::Add(low(2), low(3))));
  // The sum of three cannot overflow; a fourth that does is past what a byte holds.
  const VS16 three = hn::Add(hn::Add(high(0), high(1)), hn::Add(high(2), hn::Add(Signed(rest), hn::Set(d, 128))));
  return hn::BitCast(D16(), hn::Add(hn::ShiftRight<8>(hn::SaturatedAdd(three, high(3))), hn::Set(d, 128)));
}

void RgbToYuv420Strip(const Strip& upper, const Strip& lower, int64_t count, Luma2Chroma1* out) {
  const D8 d;
  const hn::Half<D8> half;
  const Strip* rows[2] = {&upper, &lower};
  for (int64_t x = 0; x < count; x += kLanes) {
    VS16 u[4], v[4];
    for (int i = 0; i < 2; ++i) {
      const V8 r = hn::Load(d, rows[i]->samples[0] + x), g = hn::Load(d, rows[i]->samples[1] + x),
               b = hn::Load(d, rows[i]->samples[2] + x);
      const V16 even = Luma256(Even(r), Even(g), Even(b)), odd = Luma256(Odd(r), Odd(g), Odd(b));
      hn::Store(Join(LumaOf(even), LumaOf(odd)), d, out->luma[i] + x);
      u[2 * i] = Difference(Even(b), even);
      u[2 * i + 1] = Difference(Odd(b), odd);
      v[2 * i] = Difference(Even(r), even);
      v[2 * i + 1] = Difference(Odd(r), odd);
    }
    hn::Store(hn::DemoteTo(half, Signed(ChromaMean<kU>(u))), half, out->u + x / 2);
    hn::Store(hn::DemoteTo(half, Signed(ChromaMean<kV>(v))), half, out->v + x / 2);
  }
}

// ---- Bytes apart and together ----

void Split3(const uint8_t* HWY_RESTRICT triples, int64_t count, uint8_t* HWY_RESTRICT first,
            uint8_t* HWY_RESTRICT second, uint8_t* HWY_RESTRICT third) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes) {
    V8 a, b, c;
    hn::LoadInterleaved3(d, triples + 3 * x, a, b, c);
    hn::StoreU(a, d, first + x);
    hn::StoreU(b, d, second + x);
    hn::StoreU(c, d, third + x);
  }
  for (; x < count; ++x) first[x] = triples[3 * x], second[x] = triples[3 * x + 1], third[x] = triples[3 * x + 2];
}

void Join3(const uint8_t* HWY_RESTRICT first, const uint8_t* HWY_RESTRICT second, const uint8_t* HWY_RESTRICT third,
           int64_t count, uint8_t* HWY_RESTRICT triples) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes)
    hn::StoreInterleaved3(hn::LoadU(d, first + x), hn::LoadU(d, second + x), hn::LoadU(d, third + x), d,
                          triples + 3 * x);
  for (; x < count; ++x) triples[3 * x] = first[x], triples[3 * x + 1] = second[x], triples[3 * x + 2] = third[x];
}

void Split4(const uint8_t* HWY_RESTRICT quads, int64_t count, uint8_t* const out[4]) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes) {
    V8 a, b, c, e;
    hn::LoadInterleaved4(d, quads + 4 * x, a, b, c, e);
    hn::StoreU(a, d, out[0] + x);
    hn::StoreU(b, d, out[1] + x);
    hn::StoreU(c, d, out[2] + x);
    hn::StoreU(e, d, out[3] + x);
  }
  for (; x < count; ++x)
    for (int i = 0; i < 4; ++i) out[i][x] = quads[4 * x + i];
}

void Join4(const uint8_t* const in[4], int64_t count, uint8_t* HWY_RESTRICT quads) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes)
    hn::StoreInterleaved4(hn::LoadU(d, in[0] + x), hn::LoadU(d, in[1] + x), hn::LoadU(d, in[2] + x),
                          hn::LoadU(d, in[3] + x), d, quads + 4 * x);
  for (; x < count; ++x)
    for (int i = 0; i < 4; ++i) quads[4 * x + i] = in[i][x];
}

void RepeatEach(const uint8_t* HWY_RESTRICT samples, int64_t count, uint8_t* HWY_RESTRICT out) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes) {
    const V8 v = hn::LoadU(d, samples + x);
    hn::StoreInterleaved2(v, v, d, out + 2 * x);
  }
  for (; x < count; ++x) out[2 * x] = out[2 * x + 1] = samples[x];
}

// ---- Means ----

void Move(const uint8_t* HWY_RESTRICT in, const uint8_t* HWY_RESTRICT out, int64_t count,
          uint16_t* HWY_RESTRICT columns) {
  for (int64_t x = 0; x < count; ++x) columns[x] = static_cast<uint16_t>(columns[x] + in[x] - out[x]);
}

using D32 = hn::Repartition<int32_t, D8>;
using V32 = hn::Vec<D32>;

// Lane i becomes the sum of lanes 0 to i.
V32 RunningSum(V32 v) {
  const D32 d;
  v = hn::Add(v, hn::ShiftLeftLanes<1>(d, v));
  v = hn::Add(v, hn::ShiftLeftLanes<2>(d, v));
#if HWY_CAP_GE256
  v = hn::Add(v, hn::ConcatLowerLower(d, hn::Broadcast<3>(v), hn::Zero(d)));
#endif
  return v;
}

V32 LastLane(V32 v) {
  const V32 last = hn::Broadcast<3>(v);
#if HWY_CAP_GE256
  return hn::ConcatUpperUpper(D32(), last, last);
#else
  return last;
#endif
}

V32 LoadColumns(const uint32_t* columns) {
  return hn::BitCast(D32(), hn::LoadU(hn::Repartition<uint32_t, D8>(), columns));
}
V32 LoadColumns(const uint16_t* columns) { return hn::PromoteTo(D32(), hn::LoadU(hn::Half<D16>(), columns)); }

template <typename Column>
uint32_t FirstWindow(const Column* columns, int64_t side) {
  uint32_t sum = 0;
  for (int64_t i = 0; i < side; ++i) sum += columns[i];
  return sum;
}

template <typename Column>
void Sum(const Column* HWY_RESTRICT columns, int64_t side, int64_t count, uint32_t* HWY_RESTRICT sums) {
  if (count < 1) return;
  constexpr int64_t kStep = hn::MaxLanes(D32());
  uint32_t sum = sums[0] = FirstWindow(columns, side);
  const Column *in = columns + side - 1, *out = columns - 1;
  const D32 d;
  V32 before = hn::Set(d, static_cast<int32_t>(sum));
  int64_t x = 1;
  for (; x + kStep <= count; x += kStep) {
    const V32 change = RunningSum(hn::Sub(LoadColumns(in + x), LoadColumns(out + x)));
    hn::StoreU(hn::BitCast(hn::Repartition<uint32_t, D8>(), hn::Add(before, change)), hn::Repartition<uint32_t, D8>(),
               sums + x);
    before = hn::Add(before, LastLane(change));
  }
  for (sum = sums[x - 1]; x < count; ++x) sums[x] = sum += static_cast<uint32_t>(in[x]) - out[x];
}

// Two pixels share a 32-bit lane: the running sum goes over pairs, and the even pixel is its odd neighbour less one
// step.
template <int kShift, bool kRounded>
void Mean(const uint16_t* HWY_RESTRICT columns, int64_t side, int64_t count, uint32_t factor,
          uint8_t* HWY_RESTRICT out) {
  if (count < 1) return;
  const D32 d;
  const DS16 d16;
  constexpr int64_t kStep = hn::MaxLanes(DS16());
  constexpr uint32_t kHalf = kRounded ? 1u << (kShift - 1) : 0;
  uint32_t sum = FirstWindow(columns, side);
  out[0] = static_cast<uint8_t>((sum * factor + kHalf) >> kShift);
  const uint16_t *in = columns + side - 1, *gone = columns - 1;
  const V32 factors = hn::Set(d, static_cast<int32_t>(factor)), half = hn::Set(d, kHalf);
  const auto mean = [&](V32 sums) { return hn::ShiftRight<kShift>(hn::Add(hn::Mul(sums, factors), half)); };
  V32 before = hn::Set(d, static_cast<int32_t>(sum));
  int64_t x = 1;
  for (; x + kStep <= count; x += kStep) {
    const V32 change = hn::BitCast(d, hn::Sub(hn::LoadU(d16, reinterpret_cast<const int16_t*>(in + x)),
                                              hn::LoadU(d16, reinterpret_cast<const int16_t*>(gone + x))));
    const V32 odd_change = hn::ShiftRight<16>(change);
    const V32 pairs = RunningSum(hn::Add(odd_change, hn::ShiftRight<16>(hn::ShiftLeft<16>(change))));
    const V32 odd = hn::Add(before, pairs), even = hn::Sub(odd, odd_change);
    const V32 both = hn::Or(mean(even), hn::ShiftLeft<8>(mean(odd)));
    const hn::Half<D16> half16;
    hn::StoreU(hn::BitCast(hn::Half<D8>(), hn::DemoteTo(half16, both)), hn::Half<D8>(), out + x);
    before = hn::Add(before, LastLane(pairs));
  }
  sum = static_cast<uint32_t>(hn::GetLane(before));
  for (; x < count; ++x) {
    sum += static_cast<uint32_t>(in[x]) - gone[x];
    out[x] = static_cast<uint8_t>((sum * factor + kHalf) >> kShift);
  }
}

// ---- Choices and mixtures ----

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

void Larger(const uint8_t* a, const uint8_t* b, int64_t count, uint8_t* out) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes) hn::StoreU(hn::Max(hn::LoadU(d, a + x), hn::LoadU(d, b + x)), d, out + x);
  for (; x < count; ++x) out[x] = a[x] > b[x] ? a[x] : b[x];
}

void Smaller(const uint8_t* a, const uint8_t* b, int64_t count, uint8_t* out) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes) hn::StoreU(hn::Min(hn::LoadU(d, a + x), hn::LoadU(d, b + x)), d, out + x);
  for (; x < count; ++x) out[x] = a[x] < b[x] ? a[x] : b[x];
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

void Sum16(const uint16_t* columns, int64_t side, int64_t count, uint32_t* sums) { Sum(columns, side, count, sums); }
void Sum32(const uint32_t* columns, int64_t side, int64_t count, uint32_t* sums) { Sum(columns, side, count, sums); }
void MeanRounded22(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out) {
  Mean<22, true>(columns, side, count, factor, out);
}
void Mean20(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out) {
  Mean<20, false>(columns, side, count, factor, out);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace kit
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace kit {

HWY_EXPORT(YuvToRgbStrip);
HWY_EXPORT(RgbToYuvStrip);
HWY_EXPORT(RgbToYuv420Strip);
HWY_EXPORT(Split3);
HWY_EXPORT(Join3);
HWY_EXPORT(Split4);
HWY_EXPORT(Join4);
HWY_EXPORT(RepeatEach);
HWY_EXPORT(Move);
HWY_EXPORT(Sum16);
HWY_EXPORT(Sum32);
HWY_EXPORT(MeanRounded22);
HWY_EXPORT(Mean20);
HWY_EXPORT(Lighten);
HWY_EXPORT(Larger);
HWY_EXPORT(Smaller);
HWY_EXPORT(Stretch);
HWY_EXPORT(StretchBetween);

void YuvToRgb(Strip* strip, int64_t count) { HWY_DYNAMIC_DISPATCH(YuvToRgbStrip)(strip, count); }
void RgbToYuv(Strip* strip, int64_t count) { HWY_DYNAMIC_DISPATCH(RgbToYuvStrip)(strip, count); }
void RgbToYuv420(const Strip& upper, const Strip& lower, int64_t count, Luma2Chroma1* out) {
  HWY_DYNAMIC_DISPATCH(RgbToYuv420Strip)(upper, lower, count, out);
}
void SplitTriples(const uint8_t* triples, int64_t count, uint8_t* first, uint8_t* second, uint8_t* third) {
  HWY_DYNAMIC_DISPATCH(Split3)(triples, count, first, second, third);
}
void JoinTriples(const uint8_t* first, const uint8_t* second, const uint8_t* third, int64_t count, uint8_t* triples) {
  HWY_DYNAMIC_DISPATCH(Join3)(first, second, third, count, triples);
}
void SplitQuads(const uint8_t* quads, int64_t count, uint8_t* const out[4]) {
  HWY_DYNAMIC_DISPATCH(Split4)(quads, count, out);
}
void JoinQuads(const uint8_t* const in[4], int64_t count, uint8_t* quads) {
  HWY_DYNAMIC_DISPATCH(Join4)(in, count, quads);
}
void Repeat(const uint8_t* samples, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(RepeatEach)(samples, count, out);
}
void MoveColumns(const uint8_t* in, const uint8_t* out, int64_t count, uint16_t* columns) {
  HWY_DYNAMIC_DISPATCH(Move)(in, out, count, columns);
}
void SumWindows(const uint16_t* columns, int64_t side, int64_t count, uint32_t* sums) {
  HWY_DYNAMIC_DISPATCH(Sum16)(columns, side, count, sums);
}
void SumWindows(const uint32_t* columns, int64_t side, int64_t count, uint32_t* sums) {
  HWY_DYNAMIC_DISPATCH(Sum32)(columns, side, count, sums);
}
void MeanWindowsRounded22(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(MeanRounded22)(columns, side, count, factor, out);
}
void MeanWindows20(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Mean20)(columns, side, count, factor, out);
}
void LightenRow(const uint8_t* reference, const uint8_t* weights, int32_t strength, int64_t count, uint8_t* samples) {
  HWY_DYNAMIC_DISPATCH(Lighten)(reference, weights, strength, count, samples);
}
void LargerOfRows(const uint8_t* a, const uint8_t* b, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Larger)(a, b, count, out);
}
void SmallerOfRows(const uint8_t* a, const uint8_t* b, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Smaller)(a, b, count, out);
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
