// Rows whose bytes only move, and the one that adds a change.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "imgconv/move_bytes.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include <algorithm>
#include <cstring>

#include "hwy/highway.h"
#include "imgconv/pixels-inl.h"
#include "imgconv/rows.h"
#include "platform/saturate.h"

HWY_BEFORE_NAMESPACE();
namespace imgconv {
namespace HWY_NAMESPACE {
namespace {

template <Order from, Order to>
void CVT_RgbRepack(const uint8_t* HWY_RESTRICT source, uint8_t* HWY_RESTRICT destination, int64_t pixels,
                   uint8_t alpha) {
  constexpr int kFrom = BytesOf(from).size, kTo = BytesOf(to).size;
  const auto step = static_cast<int64_t>(hn::Lanes(Bytes()));
  int64_t x = 0;
  for (; x + step <= pixels; x += step) {
    Vec r, g, b;
    LoadPixels<from>(source + x * kFrom, r, g, b);
    StorePixels<to>(r, g, b, hn::Set(Bytes(), alpha), destination + x * kTo);
  }
  for (; x < pixels; ++x) StorePixel<to>(LoadPixel<from>(source + x * kFrom), alpha, destination + x * kTo);
}

RepackRow Find(Order from, Order to) {
  using O = Order;
  const RowFor<Order, Order, RepackRow> rows[] = {
      {O::kBgr, O::kBlueHigh, CVT_RgbRepack<O::kBgr, O::kBlueHigh>},
      {O::kBgr, O::kRedHigh, CVT_RgbRepack<O::kBgr, O::kRedHigh>},
      {O::kRgb, O::kBlueHigh, CVT_RgbRepack<O::kRgb, O::kBlueHigh>},
      {O::kRgb, O::kRedHigh, CVT_RgbRepack<O::kRgb, O::kRedHigh>},
      {O::kRgb, O::kBgr, CVT_RgbRepack<O::kRgb, O::kBgr>},
      {O::kBgr, O::kArgb, CVT_RgbRepack<O::kBgr, O::kArgb>},
      {O::kRgb, O::kArgb, CVT_RgbRepack<O::kRgb, O::kArgb>},
      {O::kRgba, O::kBgr, CVT_RgbRepack<O::kRgba, O::kBgr>},
  };
  return FindRow(rows, from, to);
}

void Split(const uint8_t* HWY_RESTRICT pairs, uint8_t* HWY_RESTRICT first, uint8_t* HWY_RESTRICT second,
           int64_t count) {
  const Bytes d;
  const auto step = static_cast<int64_t>(hn::Lanes(d));
  int64_t i = 0;
  for (; i + step <= count; i += step) {
    Vec a, b;
    hn::LoadInterleaved2(d, pairs + 2 * i, a, b);
    hn::StoreU(a, d, first + i);
    hn::StoreU(b, d, second + i);
  }
  for (; i < count; ++i) {
    first[i] = pairs[2 * i];
    second[i] = pairs[2 * i + 1];
  }
}

void Join(const uint8_t* HWY_RESTRICT first, const uint8_t* HWY_RESTRICT second, uint8_t* HWY_RESTRICT pairs,
          int64_t count) {
  const Bytes d;
  const auto step = static_cast<int64_t>(hn::Lanes(d));
  int64_t i = 0;
  for (; i + step <= count; i += step)
    hn::StoreInterleaved2(hn::LoadU(d, first + i), hn::LoadU(d, second + i), d, pairs + 2 * i);
  for (; i < count; ++i) {
    pairs[2 * i] = first[i];
    pairs[2 * i + 1] = second[i];
  }
}

void CopyPast(const uint8_t* HWY_RESTRICT from, uint8_t* HWY_RESTRICT to, int64_t count) {
  const Bytes d;
  const auto step = static_cast<int64_t>(hn::Lanes(d));
  const int64_t head = std::min<int64_t>(count, -reinterpret_cast<intptr_t>(to) & (step - 1));
  std::memcpy(to, from, static_cast<size_t>(head));
  int64_t i = head;
  for (; i + step <= count; i += step) hn::Stream(hn::LoadU(d, from + i), d, to + i);
  std::memcpy(to + i, from + i, static_cast<size_t>(count - i));
}

uint64_t Compare(const uint8_t* HWY_RESTRICT before, const uint8_t* HWY_RESTRICT after, int64_t count) {
  const hn::CappedTag<uint8_t, kBlock> d;
  uint64_t changed = 0;
  int64_t i = 0;
  for (; i + kBlock <= count; i += kBlock) {
    auto difference = hn::Zero(d);
    for (size_t k = 0; k < kBlock; k += hn::Lanes(d))
      difference = hn::Or(difference, hn::Xor(hn::LoadU(d, before + i + k), hn::LoadU(d, after + i + k)));
    changed |= uint64_t{!hn::AllTrue(d, hn::Eq(difference, hn::Zero(d)))} << (i / kBlock);
  }
  if (i < count)
    changed |= uint64_t{std::memcmp(before + i, after + i, static_cast<size_t>(count - i)) != 0} << (i / kBlock);
  return changed;
}

void Add(const uint8_t* source, const uint8_t* HWY_RESTRICT before, const uint8_t* HWY_RESTRICT after, uint8_t* out,
         int64_t count) {
  const Bytes d;
  const auto step = static_cast<int64_t>(hn::Lanes(d));
  int64_t i = 0;
  for (; i + step <= count; i += step) {
    hn::StoreU(Changed(hn::LoadU(d, source + i), hn::LoadU(d, before + i), hn::LoadU(d, after + i)), d, out + i);
  }
  for (; i < count; ++i) out[i] = Byte(source[i] + after[i] - before[i]);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace imgconv
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace imgconv {
HWY_EXPORT(Find);
HWY_EXPORT(Split);
HWY_EXPORT(Join);
HWY_EXPORT(CopyPast);
HWY_EXPORT(Compare);
HWY_EXPORT(Add);
RepackRow FindRepackRow(Order from, Order to) { return HWY_DYNAMIC_DISPATCH(Find)(from, to); }
void SplitPairs(const uint8_t* pairs, uint8_t* first, uint8_t* second, int64_t count) {
  HWY_DYNAMIC_DISPATCH(Split)(pairs, first, second, count);
}
void JoinPairs(const uint8_t* first, const uint8_t* second, uint8_t* pairs, int64_t count) {
  HWY_DYNAMIC_DISPATCH(Join)(first, second, pairs, count);
}
void CopyPastCache(const uint8_t* from, uint8_t* to, int64_t count) { HWY_DYNAMIC_DISPATCH(CopyPast)(from, to, count); }
uint64_t ChangedBlocks(const uint8_t* before, const uint8_t* after, int64_t count) {
  return HWY_DYNAMIC_DISPATCH(Compare)(before, after, count);
}
void AddChange(const uint8_t* source, const uint8_t* before, const uint8_t* after, uint8_t* out, int64_t count) {
  HWY_DYNAMIC_DISPATCH(Add)(source, before, after, out, count);
}
}  // namespace imgconv
#endif
