// Running sums along a row, and the means they make.
#define KIT_MOST_BYTES 32  // running sums cross from one half to the other, not further
#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each further target, so it must name this very
// file.
#define HWY_TARGET_INCLUDE "kit/box_rows.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include "kit/lanes-inl.h"
#include "kit/rows.h"

HWY_BEFORE_NAMESPACE();
namespace kit {
namespace HWY_NAMESPACE {
namespace {

// Slides the column sums one row down: the arriving row is added, the leaving one taken away.
// Results are cut to 16 bits, so they stay exact as long as each true sum is at most 65535.
void Move(const uint8_t* HWY_RESTRICT in, const uint8_t* HWY_RESTRICT out, int64_t count,
          uint16_t* HWY_RESTRICT columns) {
  for (int64_t x = 0; x < count; ++x) columns[x] = static_cast<uint16_t>(columns[x] + in[x] - out[x]);
}

using D32 = hn::Repartition<int32_t, D8>;
using V32 = hn::Vec<D32>;

// Lane i becomes the sum of lanes 0 to i.
V32 RunningSum(V32 v) {
  // Doubling: 1, 2, 3, 4 becomes 1, 3, 5, 7 after the first step and 1, 3, 6, 10 after the second.
  const D32 d;
  v = hn::Add(v, hn::ShiftLeftLanes<1>(d, v));
  v = hn::Add(v, hn::ShiftLeftLanes<2>(d, v));
#if HWY_CAP_GE256
  // ShiftLeftLanes stays within 128-bit blocks, so the upper block still lacks the lower one's
  // total. It is added here, and the lower block gets 0.
  v = hn::Add(v, hn::ConcatLowerLower(d, hn::Broadcast<3>(v), hn::Zero(d)));
#endif
  return v;
}

// Spreads the total of a running sum over all lanes, as the starting value of the next step.
// Broadcast works per block, so with 256 bits the upper block is copied to both.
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
// Widening without sign keeps column sums above 32767 positive, so the differences taken later are
// exact.
V32 LoadColumns(const uint16_t* columns) { return hn::PromoteTo(D32(), hn::LoadU(hn::Half<D16>(), columns)); }

template <typename Column>
uint32_t FirstWindow(const Column* columns, int64_t side) {
  uint32_t sum = 0;
  for (int64_t i = 0; i < side; ++i) sum += columns[i];
  return sum;
}

// Window x is window x - 1 plus the column that enters less the one that leaves. Columns 1, 2, 3,
// 4, 5 with side 3 give 6, then 6 + 4 - 1 = 9, then 9 + 5 - 2 = 12. The columns need count + side
// - 1 entries.
template <typename Column>
void Sum(const Column* HWY_RESTRICT columns, int64_t side, int64_t count, uint32_t* HWY_RESTRICT sums) {
  if (count < 1) return;
  constexpr int64_t kStep = hn::MaxLanes(D32());
  uint32_t sum = sums[0] = FirstWindow(columns, side);
  // Both pointers are shifted so that x indexes them directly; x starts at 1, so nothing before
  // the columns is read.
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
  // Continues from the last sum stored, which is sums[0] if the row was too short for a vector
  // step.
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
  // Half of the divisor rounds to nearest. With kShift 22 and factor 466034, about 2^22 / 9, a sum
  // of 94 gives 10 and 95 gives 11. Sum times factor plus half must stay below 2^31, because the
  // vector lanes are signed.
  constexpr uint32_t kHalf = kRounded ? 1u << (kShift - 1) : 0;
  uint32_t sum = FirstWindow(columns, side);
  out[0] = static_cast<uint8_t>((sum * factor + kHalf) >> kShift);
  const uint16_t *in = columns + side - 1, *gone = columns - 1;
  const V32 factors = hn::Set(d, static_cast<int32_t>(factor)), half = hn::Set(d, kHalf);
  const auto mean = [&](V32 sums) { return hn::ShiftRight<kShift>(hn::Add(hn::Mul(sums, factors), half)); };
  V32 before = hn::Set(d, static_cast<int32_t>(sum));
  int64_t x = 1;
  for (; x + kStep <= count; x += kStep) {
    // The differences must fit into signed 16 bits. For column sums of 8-bit samples that holds up
    // to side 128, where they reach 128 * 255 = 32640.
    const V32 change = hn::BitCast(d, hn::Sub(hn::LoadU(d16, reinterpret_cast<const int16_t*>(in + x)),
                                              hn::LoadU(d16, reinterpret_cast<const int16_t*>(gone + x))));
    // The arithmetic shift extracts the odd pixel's change with its sign; shifting left and back
    // does the same for the even one. From 10, changes 3, -1, 2, 5 make pair totals 2 and 9, so
    // odd is 12, 19 and even is 13, 14.
    const V32 odd_change = hn::ShiftRight<16>(change);
    const V32 pairs = RunningSum(hn::Add(odd_change, hn::ShiftRight<16>(hn::ShiftLeft<16>(change))));
    const V32 odd = hn::Add(before, pairs), even = hn::Sub(odd, odd_change);
    // Each mean must fit into a byte, or the even one would spill into its odd neighbour.
    const V32 both = hn::Or(mean(even), hn::ShiftLeft<8>(mean(odd)));
    const hn::Half<D16> half16;
    hn::StoreU(hn::BitCast(hn::Half<D8>(), hn::DemoteTo(half16, both)), hn::Half<D8>(), out + x);
    before = hn::Add(before, LastLane(pairs));
  }
  // All lanes hold the sum of pixel x - 1, also when the vector loop never ran.
  sum = static_cast<uint32_t>(hn::GetLane(before));
  for (; x < count; ++x) {
    sum += static_cast<uint32_t>(in[x]) - gone[x];
    out[x] = static_cast<uint8_t>((sum * factor + kHalf) >> kShift);
  }
}

// HWY_EXPORT takes the name of a plain function, so each template instance in use gets a wrapper.
void Sum16(const uint16_t* columns, int64_t side, int64_t count, uint32_t* sums) { Sum(columns, side, count, sums); }
void Sum32(const uint32_t* columns, int64_t side, int64_t count, uint32_t* sums) { Sum(columns, side, count, sums); }
void MeanRounded22(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out) {
  Mean<22, true>(columns, side, count, factor, out);
}
// Without the half, exact means can drop by one: factor 116508, the whole part of 2^20 / 9, turns
// a sum of 90 into 9.
void Mean20(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out) {
  Mean<20, false>(columns, side, count, factor, out);
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace kit
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace kit {

// HWY_ONCE lets only one pass define the tables and the public functions, which pick the target at
// run time.
HWY_EXPORT(Move);
HWY_EXPORT(Sum16);
HWY_EXPORT(Sum32);
HWY_EXPORT(MeanRounded22);
HWY_EXPORT(Mean20);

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

}  // namespace kit
#endif
