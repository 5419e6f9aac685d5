// Floats to halves and back, vectors for the current Highway target. To nearest, halves to even; what is no number
// becomes 0x7FFF, so that every processor stores the same bits.
#if defined(BELVISTA_HALF_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef BELVISTA_HALF_INL_H
#undef BELVISTA_HALF_INL_H
#else
#define BELVISTA_HALF_INL_H
#endif

#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace nngpu {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

template <class D>
HWY_INLINE hn::Vec<D> LoadHalves(D d, const uint16_t* from) {
#if HWY_TARGET == HWY_SSE4
  // No instruction for it, and Highway's replacement knows no infinity. As a float the same bits are 2^112 times less.
  const hn::Rebind<uint32_t, D> du;
  const hn::Rebind<int32_t, D> di;
  const auto bits = hn::PromoteTo(du, hn::LoadU(hn::Rebind<uint16_t, D>(), from));
  const auto size = hn::ShiftLeft<13>(hn::And(bits, hn::Set(du, 0x7FFF)));
  const auto scaled = hn::BitCast(du, hn::Mul(hn::BitCast(d, size), hn::BitCast(d, hn::Set(du, 0x77800000u))));
  const auto special = hn::Gt(hn::BitCast(di, size), hn::Set(di, 0x0F7FFFFF));
  const auto value = hn::IfThenElse(hn::RebindMask(du, special), hn::Or(size, hn::Set(du, 0x7F800000u)), scaled);
  return hn::BitCast(d, hn::Or(value, hn::ShiftLeft<31>(hn::ShiftRight<15>(bits))));
#else
  const hn::Rebind<hwy::float16_t, D> half;
  return hn::PromoteTo(d, hn::LoadU(half, reinterpret_cast<const hwy::float16_t*>(from)));
#endif
}

template <class D>
HWY_INLINE void StoreHalves(hn::Vec<D> value, [[maybe_unused]] D d, uint16_t* to) {
#if HWY_TARGET == HWY_SSE4
  // No instruction for it, and Highway's replacement cuts in place of rounding.
  const hn::Rebind<uint32_t, D> du;
  const hn::Rebind<int32_t, D> di;
  const hn::Rebind<uint16_t, D> dh;
  const auto bits = hn::BitCast(du, value);
  const auto size = hn::And(bits, hn::Set(du, 0x7FFFFFFFu));
  const auto odd = hn::And(hn::ShiftRight<13>(size), hn::Set(du, 1));
  const auto normal = hn::ShiftRight<13>(hn::Add(hn::Add(size, odd), hn::Set(du, 0xFFFu - (112u << 23))));
  const auto half = hn::Set(d, 0.5f);
  const auto tiny = hn::Sub(hn::BitCast(du, hn::Add(hn::BitCast(d, size), half)), hn::BitCast(du, half));
  const auto above = [&](uint32_t limit) {
    return hn::RebindMask(du, hn::Gt(hn::BitCast(di, size), hn::Set(di, static_cast<int32_t>(limit))));
  };
  auto result = hn::IfThenElse(above(0x387FFFFFu), normal, tiny);
  result = hn::IfThenElse(above(0x477FEFFFu), hn::Set(du, 0x7C00u), result);
  result = hn::Or(result, hn::ShiftLeft<15>(hn::ShiftRight<31>(bits)));
  result = hn::IfThenElse(above(0x7F800000u), hn::Set(du, 0x7FFFu), result);
  // Signed, so that the narrowing keeps all 16 bits.
  const auto wide = hn::ShiftRight<16>(hn::BitCast(di, hn::ShiftLeft<16>(result)));
  hn::StoreU(hn::BitCast(dh, hn::DemoteTo(hn::Rebind<int16_t, D>(), wide)), dh, to);
#else
  const hn::Rebind<hwy::float16_t, D> df;
  const hn::Rebind<uint16_t, D> dh;
  const auto halves = hn::BitCast(dh, hn::DemoteTo(df, value));
  const auto nan = hn::Gt(hn::And(halves, hn::Set(dh, 0x7FFF)), hn::Set(dh, 0x7C00));
  hn::StoreU(hn::IfThenElse(nan, hn::Set(dh, 0x7FFF), halves), dh, to);
#endif
}

}  // namespace HWY_NAMESPACE
}  // namespace nngpu
HWY_AFTER_NAMESPACE();

#endif
