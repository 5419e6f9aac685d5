// Colours between YUV and RGB, and bytes apart and together.
//
// Colours fit into 16 bits: luma has no part below 2^15, so a channel is luma plus a rounded chroma term; and where
// sums are longer, what lies below their last kept bit is looked at apart.
#undef HWY_TARGET_INCLUDE
// Highway's foreach_target.h includes this path again for each instruction set it builds, so it
// must name this very file. What stands between HWY_BEFORE_NAMESPACE and HWY_AFTER_NAMESPACE is
// compiled per set, the part under HWY_ONCE a single time.
#define HWY_TARGET_INCLUDE "kit/colour_rows.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include "hwy/cache_control.h"
#include "kit/lanes-inl.h"
#include "kit/rows.h"

HWY_BEFORE_NAMESPACE();
namespace kit {
namespace HWY_NAMESPACE {
namespace {

V16 Clamp(VS16 v) {
  const DS16 d;
  return hn::BitCast(D16(), hn::Min(hn::Max(v, hn::Zero(d)), hn::Set(d, 255)));
}

// (a * first + b * second + 2^14) >> 15
template <int kA, int kB>
VS16 RoundedSum15(VS16 first, VS16 second) {
  const DS16 d;
  const auto a = hn::Set(d, kA), b = hn::Set(d, kB);
  // MulHigh drops 16 bits, so doubling one operand first leaves each product's floor over 2^15.
  // The inputs must therefore fit 15 signed bits, as chroma less 128 does. With both at 1 and the
  // factors of TermsOf: -1 - 1, low bits 21491 + 9367 = 30858, carry 1, result -1, the same as
  // (-34678 + 16384) >> 15.
  const auto high = hn::Add(hn::MulHigh(hn::Add(first, first), a), hn::MulHigh(hn::Add(second, second), b));
  const auto low_bits = hn::Set(d, 0x7FFF);
  const auto low =
      hn::BitCast(D16(), hn::Add(hn::And(hn::Mul(first, a), low_bits), hn::And(hn::Mul(second, b), low_bits)));
  // `low` reaches 65534, so adding 2^14 to it could pass 16 bits. Halving (low >> 14) + 1 gives
  // the same carry of 0, 1 or 2.
  const auto carry = hn::ShiftRight<1>(hn::Add(hn::ShiftRight<14>(low), hn::Set(D16(), 1)));
  return hn::Add(high, Signed(carry));
}

struct Rgb16 {
  V16 r, g, b;
};

// What chroma adds to the luma of each pixel that shares it.
struct Terms {
  VS16 r, g, b;
};

// 45941 and 58065 do not fit a signed 16-bit lane, so their 2^15 part is added as the value itself
// and only the remainder is multiplied. v = 228 gives red 100 + 40 = 140, equal to (45941 * 100 +
// 16384) >> 15.
Terms TermsOf(V16 u, V16 v) {
  const DS16 d;
  const VS16 us = hn::Sub(Signed(u), hn::Set(d, 128)), vs = hn::Sub(Signed(v), hn::Set(d, 128));
  // 45941 = 2^15 + 13173, 58065 = 2^15 + 25297
  return {hn::Add(vs, hn::MulFixedPoint15(vs, hn::Set(d, 13173))), RoundedSum15<-11277, -23401>(us, vs),
          hn::Add(us, hn::MulFixedPoint15(us, hn::Set(d, 25297)))};
}

Rgb16 ColoursOf(V16 y, const Terms& terms) {
  const VS16 luma = Signed(y);
  return {Clamp(hn::Add(luma, terms.r)), Clamp(hn::Add(luma, terms.g)), Clamp(hn::Add(luma, terms.b))};
}

// The stores go over the strip's own input, so all three components at x must have been loaded
// before the call.
void StoreColours(const Rgb16& even, const Rgb16& odd, Strip* strip, int64_t x) {
  const D8 d;
  hn::Store(Join(even.r, odd.r), d, strip->samples[0] + x);
  hn::Store(Join(even.g, odd.g), d, strip->samples[1] + x);
  hn::Store(Join(even.b, odd.b), d, strip->samples[2] + x);
}

// Works in whole vectors, as the other strip functions do: samples past `count` are processed too,
// so the arrays need room up to the next multiple of kLanes.
void YuvToRgbStrip(Strip* strip, int64_t count) {
  const D8 d;
  for (int64_t x = 0; x < count; x += kLanes) {
    const V8 y = hn::Load(d, strip->samples[0] + x), u = hn::Load(d, strip->samples[1] + x),
             v = hn::Load(d, strip->samples[2] + x);
    StoreColours(ColoursOf(Even(y), TermsOf(Even(u), Even(v))), ColoursOf(Odd(y), TermsOf(Odd(u), Odd(v))), strip, x);
  }
}

void SharedYuvToRgbStrip(const SharedChroma& chroma, int64_t count, Strip* strip) {
  const hn::Half<D8> half;
  const D16 d16;
  for (int64_t x = 0; x < count; x += kLanes) {
    const V8 y = hn::Load(D8(), strip->samples[0] + x);
    // Each chroma sample widens to one 16-bit lane. Lane i belongs to pixels 2i and 2i + 1, so the
    // same terms serve the even and the odd lumas.
    const Terms terms = TermsOf(hn::PromoteTo(d16, hn::Load(half, chroma.u + x / 2)),
                                hn::PromoteTo(d16, hn::Load(half, chroma.v + x / 2)));
    StoreColours(ColoursOf(Even(y), terms), ColoursOf(Odd(y), terms), strip, x);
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
  // The low factors 70, 35 and 152 add up to 257, and 257 * 255 = 65535 only just fits the
  // unsigned lane. The high ones, 38, 75 and 14, give at most 32385, so white comes to 32385 + 255
  // = 32640.
  return hn::Add(sum(9798 >> 8, 19235 >> 8, 3736 >> 8), hn::ShiftRight<8>(sum(9798 & 255, 19235 & 255, 3736 & 255)));
}

// Dropping 8 bits before rounding changes nothing, since 2^14 has no bits down there. White:
// (32640 + 64) >> 7 = 255.
V16 LumaOf(V16 luma256) { return hn::ShiftRight<7>(hn::Add(luma256, hn::Set(D16(), 64))); }
// 128 * colour - luma's sum over 2^8
VS16 Difference(V16 colour, V16 luma256) { return Signed(hn::Sub(hn::ShiftLeft<7>(colour), luma256)); }

// Factors over 2^15 for blue less luma and red less luma. ToYuv in convert.cpp uses the same
// numbers, so a change here has to be made there for both to agree.
constexpr int16_t kU = 18492, kV = 23372;

template <int16_t kFactor>
V16 ChromaOf(V16 colour, V16 luma256) {
  const DS16 d;
  const auto product = hn::MulHigh(Difference(colour, luma256), hn::Set(d, kFactor));
  // MulHigh and this shift take off 22 bits together: 7 from Difference, 15 from the factor. Pure
  // red shows why the clamp is needed: 22881 * 23372 >> 16 = 8160, (8160 + 32) >> 6 = 128, and 128
  // more makes 256.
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
  // Read as unsigned, so that the shift leaves just the 9 bits below `high`. Four of them make at
  // most 2044, which carries 0 to 3 into the high parts.
  const auto low = [&](int i) { return hn::ShiftRight<7>(hn::BitCast(D16(), hn::Mul(differences[i], factor))); };
  const V16 rest = hn::ShiftRight<9>(hn::Add(hn::Add(low(0), low(1)), hn::Add(low(2), low(3))));
  // The sum of three cannot overflow; a fourth that does is past what a byte holds.
  const VS16 three = hn::Add(hn::Add(high(0), high(1)), hn::Add(high(2), hn::Add(Signed(rest), hn::Set(d, 128))));
  // Four pure red pixels make 4 * 8160 + 128 = 32768, which saturates to 32767; shifted that is
  // 127, so the result is 255 and not 256.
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
      // Entries 0 and 1 come from the upper row's even and odd pixels, 2 and 3 from the lower
      // row's, so lane i of all four is one block of two by two. They are kept unrounded because
      // ChromaMean rounds once, at the end.
      u[2 * i] = Difference(Even(b), even);
      u[2 * i + 1] = Difference(Odd(b), odd);
      v[2 * i] = Difference(Even(r), even);
      v[2 * i + 1] = Difference(Odd(r), odd);
    }
    hn::Store(hn::DemoteTo(half, Signed(ChromaMean<kU>(u))), half, out->chroma.u + x / 2);
    hn::Store(hn::DemoteTo(half, Signed(ChromaMean<kV>(v))), half, out->chroma.v + x / 2);
  }
}

// ---- Bytes apart and together ----

// Where two rows are read in turns, half a strip at a time, the processor does not see what comes next.
constexpr int64_t kAhead = 3 * kStripPixels / 2;

// Unlike the strip functions, this and those below use vectors only where a whole one fits and
// finish sample by sample, so nothing past `count` is written and no alignment is needed. Input
// and outputs must not overlap.
void Split3(const uint8_t* HWY_RESTRICT triples, int64_t count, uint8_t* HWY_RESTRICT first,
            uint8_t* HWY_RESTRICT second, uint8_t* HWY_RESTRICT third) {
  const D8 d;
  int64_t x = 0;
  for (; x + kLanes <= count; x += kLanes) {
    V8 a, b, c;
    // One turn reads 3 * kLanes bytes, asked for in steps of 64. A prefetch is only a hint and
    // does not fault near the end of the data.
    for (int64_t i = 0; i < 3 * kLanes; i += 64) hwy::Prefetch(triples + 3 * x + kAhead + i);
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
    // A vector interleaved with itself turns a, b into a, a, b, b; `out` receives 2 * count bytes.
    hn::StoreInterleaved2(v, v, d, out + 2 * x);
  }
  for (; x < count; ++x) out[2 * x] = out[2 * x + 1] = samples[x];
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace kit
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace kit {

// Each export builds a table of the per-target versions, from which HWY_DYNAMIC_DISPATCH picks one
// for the running processor. A new row function needs its line here as well as a wrapper below.
HWY_EXPORT(YuvToRgbStrip);
HWY_EXPORT(SharedYuvToRgbStrip);
HWY_EXPORT(RgbToYuvStrip);
HWY_EXPORT(RgbToYuv420Strip);
HWY_EXPORT(Split3);
HWY_EXPORT(Join3);
HWY_EXPORT(Split4);
HWY_EXPORT(Join4);
HWY_EXPORT(RepeatEach);

void YuvToRgb(Strip* strip, int64_t count) { HWY_DYNAMIC_DISPATCH(YuvToRgbStrip)(strip, count); }
void YuvToRgb(const SharedChroma& chroma, int64_t count, Strip* strip) {
  HWY_DYNAMIC_DISPATCH(SharedYuvToRgbStrip)(chroma, count, strip);
}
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

}  // namespace kit
#endif
