// YUV to packed RGB, a row at a time; and what changed in YUV added to RGB.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "imgconv/yuv_to_rgb.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include "hwy/highway.h"
#include "imgconv/pixels-inl.h"
#include "imgconv/rows.h"
#include "platform/saturate.h"

HWY_BEFORE_NAMESPACE();
namespace imgconv {
namespace HWY_NAMESPACE {
namespace {

using SVec = hn::Vec<SignedWords>;

// What a chroma sample adds to the luma of both pixels of its pair. The joint form is luma + (terms + 16) >> 5 as well,
// since 32 Y has no lower bits; so are red and blue of the single-precision form, for every input.
struct Offsets {
  SVec r, g, b;
};

template <ToRgbForm form>
HWY_INLINE Offsets OffsetsOf(SVec u, SVec v) {
  const SignedWords d;
  const auto times = [d](SVec x, int factor) { return hn::Mul(x, hn::Set(d, static_cast<int16_t>(factor))); };
  if constexpr (form == ToRgbForm::kJoint) {
    const SVec half = hn::Set(d, 16);
    return {hn::ShiftRight<5>(hn::Add(times(v, 45), half)),
            hn::ShiftRight<5>(hn::Sub(half, hn::Add(times(u, 11), times(v, 23)))),
            hn::ShiftRight<5>(hn::Add(times(u, 57), half))};
  } else if constexpr (form == ToRgbForm::kTerm) {
    return {hn::ShiftRight<5>(times(v, 45)),
            hn::Neg(hn::Add(hn::ShiftRight<5>(times(v, 23)), hn::ShiftRight<5>(times(u, 11)))),
            hn::ShiftRight<5>(times(u, 57))};
  } else {
    return {hn::Add(v, hn::MulHigh(v, hn::Set(d, 26346))), hn::Zero(d),
            hn::Add(hn::Add(u, u), hn::MulHigh(u, hn::Set(d, -14942)))};
  }
}

// luma + offset, held to 0..255: one of the two saturating steps adds or takes away nothing.
HWY_INLINE Vec Shift(Vec luma, SVec offset) {
  const SignedWords d;
  const auto both = [](SVec x) {
    const auto word = hn::BitCast(Words(), x);
    return hn::BitCast(Bytes(), hn::Or(word, hn::ShiftLeft<8>(word)));
  };
  const SVec zero = hn::Zero(d);
  return hn::SaturatedSub(hn::SaturatedAdd(luma, both(hn::Max(offset, zero))),
                          both(hn::Max(hn::Sub(zero, offset), zero)));
}

// Green of the single-precision form. Where the exact sum is a whole number, its rounding depends on the luma, so
// every pixel goes through single precision. A 32-bit lane holds two pairs: four pixels.
HWY_INLINE Vec SingleGreen(Vec luma, SVec u, SVec v) {
  const hn::Repartition<int32_t, Bytes> d32;
  const hn::Repartition<float, Bytes> df;
  const auto luma32 = hn::BitCast(d32, luma), u32 = hn::BitCast(d32, u), v32 = hn::BitCast(d32, v);
  const auto byte = hn::Set(d32, 255);
  auto out = hn::Zero(d32);
  const auto pair = [&](auto us, auto vs, auto first, auto second) {
    const auto red = hn::Mul(hn::ConvertTo(df, vs), hn::Set(df, 0.714f));
    const auto blue = hn::Mul(hn::ConvertTo(df, us), hn::Set(df, 0.344f));
    const auto green = [&](auto y) {
      const auto sum = hn::ConvertTo(d32, hn::Sub(hn::Sub(hn::ConvertTo(df, y), red), blue));
      return hn::Min(hn::Max(sum, hn::Zero(d32)), byte);
    };
    return hn::Or(green(first), hn::ShiftLeft<8>(green(second)));
  };
  out = pair(hn::ShiftRight<16>(hn::ShiftLeft<16>(u32)), hn::ShiftRight<16>(hn::ShiftLeft<16>(v32)),
             hn::And(luma32, byte), hn::And(hn::ShiftRight<8>(luma32), byte));
  out = hn::Or(out, hn::ShiftLeft<16>(pair(hn::ShiftRight<16>(u32), hn::ShiftRight<16>(v32),
                                           hn::And(hn::ShiftRight<16>(luma32), byte),
                                           hn::And(hn::ShiftRight<24>(luma32), byte))));
  return hn::BitCast(Bytes(), out);
}

struct Colours {
  Vec r, g, b;
};

// As many pixels as a vector has bytes, from x on.
template <ToRgbForm form>
HWY_INLINE Colours ColoursAt(const YuvRow& row, int64_t x) {
  const hn::Half<Bytes> half;
  const SignedWords words;
  const SVec middle = hn::Set(words, 128);
  const Vec luma = hn::LoadU(Bytes(), row.y + x);
  const SVec u = hn::Sub(hn::PromoteTo(words, hn::LoadU(half, row.u + x / 2)), middle);
  const SVec v = hn::Sub(hn::PromoteTo(words, hn::LoadU(half, row.v + x / 2)), middle);
  const Offsets offsets = OffsetsOf<form>(u, v);
  return {Shift(luma, offsets.r), form == ToRgbForm::kSingle ? SingleGreen(luma, u, v) : Shift(luma, offsets.g),
          Shift(luma, offsets.b)};
}

template <ToRgbForm form>
Rgb ColourAt(const YuvRow& row, int64_t x) {
  return PixelToRgb<form>(row.y[x], row.u[x / 2], row.v[x / 2]);
}

template <ToRgbForm form, Order order>
void CVT_YuvToRgb(const YuvRow& row, uint8_t* HWY_RESTRICT rgb, int64_t pixels, uint8_t alpha) {
  constexpr int kSize = BytesOf(order).size;
  const auto step = static_cast<int64_t>(hn::Lanes(Bytes()));
  const Vec alphas = hn::Set(Bytes(), alpha);
  int64_t x = 0;
  for (; x + step <= pixels; x += step) {
    const Colours colours = ColoursAt<form>(row, x);
    StorePixels<order>(colours.r, colours.g, colours.b, alphas, rgb + x * kSize);
  }
  for (; x < pixels; ++x) StorePixel<order>(ColourAt<form>(row, x), alpha, rgb + x * kSize);
}

// To the middle of the nearest step of a field with `bits` bits. Storing cuts off what lies below a step, and the
// colours of dark pixels stand at its lower end: without this, one level less would take a whole step away.
template <int bits>
HWY_INLINE Vec Nearest(Vec v) {
  return hn::Add(hn::Sub(v, Down<bits>(v)), hn::Set(Bytes(), uint8_t{0x80 >> bits}));
}
template <int bits>
int Nearest(int value) {
  return value - (value >> bits) + (0x80 >> bits);
}

template <ToRgbForm form, Order order>
void AddChange(const YuvRow& before, const YuvRow& after, const uint8_t* source, uint8_t* out, int64_t pixels) {
  constexpr OrderBytes at = BytesOf(order);
  const auto step = static_cast<int64_t>(hn::Lanes(Bytes()));
  int64_t x = 0;
  for (; x + step <= pixels; x += step) {
    const Colours old = ColoursAt<form>(before, x), now = ColoursAt<form>(after, x);
    Vec r, g, b, alpha;
    LoadPixels<order>(source + x * at.size, r, g, b, alpha);
    r = Changed(r, old.r, now.r), g = Changed(g, old.g, now.g), b = Changed(b, old.b, now.b);
    if constexpr (IsWord(order)) r = Nearest<5>(r), g = Nearest<6>(g), b = Nearest<5>(b);
    StorePixels<order>(r, g, b, alpha, out + x * at.size);
  }
  for (; x < pixels; ++x) {
    const Rgb old = ColourAt<form>(before, x), now = ColourAt<form>(after, x);
    const uint8_t* pixel = source + x * at.size;
    const Rgb own = LoadPixel<order>(pixel);
    Rgb sum = {Byte(own.r + now.r - old.r), Byte(own.g + now.g - old.g), Byte(own.b + now.b - old.b)};
    if constexpr (IsWord(order)) sum = {Nearest<5>(sum.r), Nearest<6>(sum.g), Nearest<5>(sum.b)};
    StorePixel<order>(sum, pixel[std::max(at.a, 0)], out + x * at.size);
  }
}

template <ToRgbForm form, Order order>
constexpr RowFor<ToRgbForm, Order, ToRgbRows> kRows = {
    form, order, {CVT_YuvToRgb<form, order>, AddChange<form, order>}};

ToRgbRows Find(ToRgbForm form, Order order) {
  using F = ToRgbForm;
  using O = Order;
  const RowFor<ToRgbForm, Order, ToRgbRows> rows[] = {
      kRows<F::kJoint, O::kBgr>,      kRows<F::kJoint, O::kRgba>,    kRows<F::kJoint, O::kArgb>,
      kRows<F::kJoint, O::kBlueHigh>, kRows<F::kJoint, O::kRedHigh>, kRows<F::kTerm, O::kBgr>,
      kRows<F::kTerm, O::kRgb>,       kRows<F::kTerm, O::kBgra>,     kRows<F::kTerm, O::kRgba>,
      kRows<F::kSingle, O::kBgra>,
  };
  return FindRow(rows, form, order);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace imgconv
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace imgconv {
HWY_EXPORT(Find);
ToRgbRows FindToRgbRows(ToRgbForm form, Order order) { return HWY_DYNAMIC_DISPATCH(Find)(form, order); }
}  // namespace imgconv
#endif
