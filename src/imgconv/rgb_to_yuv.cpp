// Packed RGB to luma and half-width chroma, a row at a time.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "imgconv/rgb_to_yuv.cpp"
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

template <ToYuvForm form, Order order>
void Tail(const uint8_t* rgb, uint8_t* y, uint8_t* u, uint8_t* v, int64_t x, int64_t pixels) {
  for (; x < pixels; ++x) {
    const Rgb pixel = LoadPixel<order>(rgb + x * BytesOf(order).size);
    y[x] = static_cast<uint8_t>(PixelToY<form>(pixel));
    if (u != nullptr && x % 2 == 0) PixelToChroma<form>(pixel, u + x / 2, v + x / 2);
  }
}

template <int factor, int shift>
HWY_INLINE hn::Vec<hn::Half<Bytes>> Chroma(hn::Vec<Words> colour, hn::Vec<Words> luma) {
  const SignedWords d;
  const auto product = hn::Mul(hn::BitCast(d, hn::Sub(colour, luma)), hn::Set(d, factor));
  return hn::DemoteTo(hn::Half<Bytes>(), hn::Add(hn::ShiftRight<shift>(product), hn::Set(d, 128)));
}

// Even pixels are the lower bytes of 16-bit lanes, odd ones the upper.
template <ToYuvForm form, Order order>
void FixedRow(const uint8_t* HWY_RESTRICT rgb, uint8_t* HWY_RESTRICT y, uint8_t* HWY_RESTRICT u,
              uint8_t* HWY_RESTRICT v, int64_t pixels, int64_t) {
  constexpr ChromaScale scale = kChromaScale<form>;
  const Bytes d;
  const Words words;
  const hn::Half<Bytes> half;
  const auto step = static_cast<int64_t>(hn::Lanes(d));
  const auto low = hn::Set(words, 255);
  const auto luma = [&](auto r, auto g, auto b) {
    return hn::ShiftRight<6>(hn::Add(hn::Add(hn::Mul(r, hn::Set(words, 19)), hn::Mul(g, hn::Set(words, 38))),
                                     hn::Mul(b, hn::Set(words, 7))));
  };
  int64_t x = 0;
  for (; x + step <= pixels; x += step) {
    Vec r8, g8, b8;
    LoadPixels<order>(rgb + x * BytesOf(order).size, r8, g8, b8);
    const auto r = hn::BitCast(words, r8), g = hn::BitCast(words, g8), b = hn::BitCast(words, b8);
    const auto red = hn::And(r, low), blue = hn::And(b, low);
    const auto even = luma(red, hn::And(g, low), blue);
    const auto odd = luma(hn::ShiftRight<8>(r), hn::ShiftRight<8>(g), hn::ShiftRight<8>(b));
    hn::StoreU(hn::BitCast(d, hn::Or(even, hn::ShiftLeft<8>(odd))), d, y + x);
    if (u == nullptr) continue;
    hn::StoreU(Chroma<scale.u_factor, scale.u_shift>(blue, even), half, u + x / 2);
    hn::StoreU(Chroma<scale.v_factor, scale.v_shift>(red, even), half, v + x / 2);
  }
  Tail<form, order>(rgb, y, u, v, x, pixels);
}

// Four-byte pixels as 32-bit lanes. Every product is rounded, and the terms are added red, green, blue.
template <Order order>
void FloatRow(const uint8_t* HWY_RESTRICT rgb, uint8_t* HWY_RESTRICT y, uint8_t* HWY_RESTRICT u,
              uint8_t* HWY_RESTRICT v, int64_t pixels, int64_t single) {
  const hn::ScalableTag<int32_t> d;
  const hn::RebindToFloat<decltype(d)> df;
  const hn::Rebind<uint8_t, decltype(d)> out;
  const auto lanes = static_cast<int64_t>(hn::Lanes(d));
  const auto byte = hn::Set(d, 255);
  constexpr OrderBytes at = BytesOf(order);
  const auto weigh = [&](auto pixel, float red, float green, float blue) {
    const auto r = hn::ConvertTo(df, hn::And(hn::ShiftRight<8 * at.r>(pixel), byte));
    const auto g = hn::ConvertTo(df, hn::And(hn::ShiftRight<8 * at.g>(pixel), byte));
    const auto b = hn::ConvertTo(df, hn::And(hn::ShiftRight<8 * at.b>(pixel), byte));
    return hn::ConvertTo(d, hn::Add(hn::Add(hn::Mul(r, hn::Set(df, red)), hn::Mul(g, hn::Set(df, green))),
                                    hn::Mul(b, hn::Set(df, blue))));
  };
  const auto load = [&](int64_t x) { return hn::BitCast(d, hn::LoadU(Bytes(), rgb + 4 * x)); };
  int64_t x = 0;
  for (; x + 2 * lanes <= single; x += 2 * lanes) {
    const auto first = load(x), second = load(x + lanes);
    hn::StoreU(hn::DemoteTo(out, weigh(first, 0.299f, 0.587f, 0.114f)), out, y + x);
    hn::StoreU(hn::DemoteTo(out, weigh(second, 0.299f, 0.587f, 0.114f)), out, y + x + lanes);
    if (u == nullptr) continue;
    const auto even = hn::ConcatEven(d, second, first), middle = hn::Set(d, 128);
    hn::StoreU(hn::DemoteTo(out, hn::Add(weigh(even, -0.1687f, -0.3313f, 0.5f), middle)), out, u + x / 2);
    hn::StoreU(hn::DemoteTo(out, hn::Add(weigh(even, 0.5f, -0.4187f, -0.0813f), middle)), out, v + x / 2);
  }
  for (; x < single; ++x) {
    const Rgb p = LoadPixel<order>(rgb + 4 * x);
    const auto r = static_cast<float>(p.r), g = static_cast<float>(p.g), b = static_cast<float>(p.b);
    y[x] = Byte(static_cast<int>(0.299f * r + 0.587f * g + 0.114f * b));
    if (u == nullptr || x % 2 != 0) continue;
    u[x / 2] = Byte(static_cast<int>(-0.1687f * r + -0.3313f * g + 0.5f * b) + 128);
    v[x / 2] = Byte(static_cast<int>(0.5f * r + -0.4187f * g + -0.0813f * b) + 128);
  }
  Tail<ToYuvForm::kFloat, order>(rgb, y, u, v, x, pixels);
}

ToYuvRow Find(ToYuvForm form, Order order) {
  using F = ToYuvForm;
  using O = Order;
  const RowFor<ToYuvForm, Order, ToYuvRow> rows[] = {
      {F::kFixed, O::kBgr, FixedRow<F::kFixed, O::kBgr>},
      {F::kFixed, O::kRgb, FixedRow<F::kFixed, O::kRgb>},
      {F::kFixed, O::kBgra, FixedRow<F::kFixed, O::kBgra>},
      {F::kFixed, O::kRgba, FixedRow<F::kFixed, O::kRgba>},
      {F::kFixed, O::kArgb, FixedRow<F::kFixed, O::kArgb>},
      {F::kFixed, O::kBlueHigh, FixedRow<F::kFixed, O::kBlueHigh>},
      {F::kFixed, O::kRedHigh, FixedRow<F::kFixed, O::kRedHigh>},
      {F::kFixedRgba, O::kRgba, FixedRow<F::kFixedRgba, O::kRgba>},
      {F::kFixedBgra, O::kBgra, FixedRow<F::kFixedBgra, O::kBgra>},
      {F::kFloat, O::kBgra, FloatRow<O::kBgra>},
      {F::kFloat, O::kRgba, FloatRow<O::kRgba>},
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
ToYuvRow FindToYuvRow(ToYuvForm form, Order order) { return HWY_DYNAMIC_DISPATCH(Find)(form, order); }
}  // namespace imgconv
#endif
