/*
 * Turns column sums into the sums of neighbouring windows. The first window is added up in full;
 * each later one follows from its predecessor by the column that enters and the one that leaves.
 * One template serves both column widths, eight windows per vector step, and a scalar loop
 * finishes the row. Sums wrap modulo 2^32, and the columns must hold count + side - 1 entries.
 */
#include "kit/box_sums.h"

#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace kit {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using D32 = hn::FixedTag<uint32_t, 4>;
using V32 = hn::Vec<D32>;

V32 Load4(const uint32_t* columns) { return hn::LoadU(D32(), columns); }
V32 Load4(const uint16_t* columns) { return hn::PromoteTo(D32(), hn::LoadU(hn::FixedTag<uint16_t, 4>(), columns)); }

// Lane i becomes the sum of lanes 0 to i.
V32 RunningSum(V32 v) {
  v = hn::Add(v, hn::ShiftLeftLanes<1>(v));
  return hn::Add(v, hn::ShiftLeftLanes<2>(v));
}

template <typename Column>
void Sum(const Column* columns, int64_t side, int64_t count, uint32_t* sums) {
  if (count < 1) return;
  uint32_t sum = 0;
  for (int64_t i = 0; i < side; ++i) sum += columns[i];
  sums[0] = sum;
  int64_t x = 1;
  const Column *in = columns + side - 1, *out = columns - 1;
  V32 before = hn::Set(D32(), sum);
  for (; x + 8 <= count; x += 8) {
    const V32 low = RunningSum(hn::Sub(Load4(in + x), Load4(out + x)));
    const V32 high = RunningSum(hn::Sub(Load4(in + x + 4), Load4(out + x + 4)));
    // The upper four windows also contain the changes of the lower four, so low's last lane is
    // added to them.
    const V32 middle = hn::Broadcast<3>(low), both = hn::Add(middle, high);
    hn::StoreU(hn::Add(before, low), D32(), sums + x);
    hn::StoreU(hn::Add(before, both), D32(), sums + x + 4);
    before = hn::Add(before, hn::Broadcast<3>(both));
  }
  for (sum = sums[x - 1]; x < count; ++x) sums[x] = sum += static_cast<uint32_t>(in[x]) - out[x];
}

}  // namespace

void SumWindows(const uint16_t* columns, int64_t side, int64_t count, uint32_t* sums) {
  Sum(columns, side, count, sums);
}
void SumWindows(const uint32_t* columns, int64_t side, int64_t count, uint32_t* sums) {
  Sum(columns, side, count, sums);
}

}  // namespace kit
HWY_AFTER_NAMESPACE();
