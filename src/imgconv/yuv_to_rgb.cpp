// YUV to packed RGB, a row at a time.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "imgconv/yuv_to_rgb.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include "hwy/highway.h"
#include "imgconv/pixels-inl.h"
#include "imgconv/rows.h"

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

template <ToRgbForm form, Order order>
void CVT_YuvToRgb(const uint8_t* HWY_RESTRICT y, const uint8_t* HWY_RESTRICT u, const uint8_t* HWY_RESTRICT v,
                  uint8_t* HWY_RESTRICT rgb, int64_t pixels, uint8_t alpha) {
  constexpr int kSize = BytesOf(order).size;
  const Bytes d;
  const hn::Half<Bytes> half;
  const SignedWords words;
  const auto step = static_cast<int64_t>(hn::Lanes(d));
  const Vec alphas = hn::Set(d, alpha);
  const SVec middle = hn::Set(words, 128);
  int64_t x = 0;
  for (; x + step <= pixels; x += step) {
    const Vec luma = hn::LoadU(d, y + x);
    const SVec us = hn::Sub(hn::PromoteTo(words, hn::LoadU(half, u + x / 2)), middle);
    const SVec vs = hn::Sub(hn::PromoteTo(words, hn::LoadU(half, v + x / 2)), middle);
    const Offsets offsets = OffsetsOf<form>(us, vs);
    const Vec green = form == ToRgbForm::kSingle ? SingleGreen(luma, us, vs) : Shift(luma, offsets.g);
    StorePixels<order>(Shift(luma, offsets.r), green, Shift(luma, offsets.b), alphas, rgb + x * kSize);
  }
  for (; x < pixels; ++x) StorePixel<order>(PixelToRgb<form>(y[x], u[x / 2], v[x / 2]), alpha, rgb + x * kSize);
}

ToRgbRow Find(ToRgbForm form, Order order) {
  using F = ToRgbForm;
  using O = Order;
  const RowFor<ToRgbForm, Order, ToRgbRow> rows[] = {
      {F::kJoint, O::kBgr, CVT_YuvToRgb<F::kJoint, O::kBgr>},
      {F::kJoint, O::kRgba, CVT_YuvToRgb<F::kJoint, O::kRgba>},
      {F::kJoint, O::kArgb, CVT_YuvToRgb<F::kJoint, O::kArgb>},
      {F::kJoint, O::kBlueHigh, CVT_YuvToRgb<F::kJoint, O::kBlueHigh>},
      {F::kJoint, O::kRedHigh, CVT_YuvToRgb<F::kJoint, O::kRedHigh>},
      {F::kTerm, O::kBgr, CVT_YuvToRgb<F::kTerm, O::kBgr>},
      {F::kTerm, O::kRgb, CVT_YuvToRgb<F::kTerm, O::kRgb>},
      {F::kTerm, O::kBgra, CVT_YuvToRgb<F::kTerm, O::kBgra>},
      {F::kTerm, O::kRgba, CVT_YuvToRgb<F::kTerm, O::kRgba>},
      {F::kSingle, O::kBgra, CVT_YuvToRgb<F::kSingle, O::kBgra>},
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
ToRgbRow FindToRgbRow(ToRgbForm form, Order order) { return HWY_DYNAMIC_DISPATCH(Find)(form, order); }
}  // namespace imgconv
#endif
