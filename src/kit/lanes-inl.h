// Bytes in vectors, and two at a time in 16-bit lanes. Included once for each kind of processor. A file whose vectors
// must not be longer than some number of bytes defines KIT_MOST_BYTES first.
#if defined(KIT_LANES_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef KIT_LANES_INL_H
#undef KIT_LANES_INL_H
#else
#define KIT_LANES_INL_H
#endif

#include "hwy/highway.h"

#ifndef KIT_MOST_BYTES
#define KIT_MOST_BYTES 64
#endif

HWY_BEFORE_NAMESPACE();
namespace kit {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;
using D8 = hn::CappedTag<uint8_t, KIT_MOST_BYTES>;
using D16 = hn::Repartition<uint16_t, D8>;
using DS16 = hn::Repartition<int16_t, D8>;
using V8 = hn::Vec<D8>;
using V16 = hn::Vec<D16>;
using VS16 = hn::Vec<DS16>;

constexpr int64_t kLanes = hn::MaxLanes(D8());

HWY_INLINE VS16 Signed(V16 v) { return hn::BitCast(DS16(), v); }
HWY_INLINE V16 Words(V8 v) { return hn::BitCast(D16(), v); }
// Bytes are taken two at a time: even ones are the lower bytes of 16-bit lanes, odd ones the upper.
HWY_INLINE V16 Even(V8 v) { return hn::And(Words(v), hn::Set(D16(), 255)); }
HWY_INLINE V16 Odd(V8 v) { return hn::ShiftRight<8>(Words(v)); }
HWY_INLINE V8 Join(V16 even, V16 odd) { return hn::BitCast(D8(), hn::Or(even, hn::ShiftLeft<8>(odd))); }

}  // namespace HWY_NAMESPACE
}  // namespace kit
HWY_AFTER_NAMESPACE();
#endif
