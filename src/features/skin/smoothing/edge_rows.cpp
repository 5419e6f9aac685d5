#include "features/skin/smoothing/edge_rows.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "features/skin/smoothing/edge_rows.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"

#ifndef BELVISTA_SKIN_EDGE_ROWS
#define BELVISTA_SKIN_EDGE_ROWS
namespace skin_soften {

inline constexpr int32_t kVectorRadius = 63;  // larger windows have sums that the vector division does not take

// x / n for odd n >= 3 and x < 2^30, as (x * factor) >> 32 >> shift.
struct Divisor {
  explicit Divisor(uint32_t n) {
    while ((n >> (shift + 1)) != 0) ++shift;
    factor = static_cast<uint32_t>(((uint64_t{1} << (32 + shift)) + n - 1) / n);
  }
  uint32_t factor = 0;
  int shift = 0;
};

// Sums over the window's rows for each column, and their running totals along the row with the border repeated.
template <typename Sum>
struct WindowSums {
  Sum* column;
  Sum* column_squares;
  Sum* total;  // width + 2 * radius + 1 entries
  Sum* total_squares;
};

struct Row {
  const uint32_t* total;
  const uint32_t* total_squares;
  const uint8_t* weight;
  uint8_t* gain;
  uint8_t* offset;
  int64_t width;
};

struct Pixel {
  uint8_t gain, offset;
};

// What the vector form below does, for one pixel.
inline Pixel GainOf(const GainFilter& filter, uint64_t sum, uint64_t squares, uint64_t area, uint32_t weight) {
  const uint32_t mean = static_cast<uint32_t>((sum + area / 2) / area);
  const int32_t variance =
      std::max(static_cast<int32_t>((squares + area / 2) / area) - static_cast<int32_t>(mean * mean), 0);
  const float v = static_cast<float>(variance);
  const float held = filter.type == kGainVariance ? filter.eps
                     : filter.type == kGainSquare ? filter.eps / static_cast<float>(variance + 1)
                                                  : filter.eps / static_cast<float>(variance * variance + 1);
  const uint32_t kept = static_cast<uint32_t>(static_cast<float>(255 * variance) / (v + held));
  const uint32_t strength = static_cast<uint32_t>(filter.strength);
  uint32_t k = ((filter.weight != nullptr ? strength * weight >> 8 : strength) * (255 - kept)) >> 8;
  if (filter.type != kGainSquare && mean < 64) k = mean * k >> 6;
  return {static_cast<uint8_t>(255 - k), static_cast<uint8_t>((mean * (k + 1) + 128) >> 8)};
}

}  // namespace skin_soften
#endif

HWY_BEFORE_NAMESPACE();
namespace skin_soften {
namespace HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

using U32 = hn::ScalableTag<uint32_t>;
using U8 = hn::Rebind<uint8_t, U32>;
using V32 = hn::Vec<U32>;

void MoveColumns(const uint8_t* enter, const uint8_t* leave, int64_t width, uint32_t* sums, uint32_t* squares) {
  const U32 d;
  const U8 d8;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  int64_t x = 0;
  for (; x + lanes <= width; x += lanes) {
    const V32 in = hn::PromoteTo(d, hn::LoadU(d8, enter + x)), out = hn::PromoteTo(d, hn::LoadU(d8, leave + x));
    const V32 difference = in - out;
    hn::StoreU(hn::LoadU(d, sums + x) + difference, d, sums + x);
    hn::StoreU(hn::LoadU(d, squares + x) + difference * (in + out), d, squares + x);
  }
  for (; x < width; ++x) {
    const uint32_t in = enter[x], out = leave[x];
    sums[x] += in - out;
    squares[x] += in * in - out * out;
  }
}

HWY_INLINE V32 Divide(V32 x, const Divisor& by) {
  const U32 d;
  const hn::Repartition<uint64_t, U32> d64;
  const V32 factor = hn::Set(d, by.factor);
  const auto even = hn::ShiftRight<32>(hn::MulEven(x, factor));
  const auto odd = hn::MulEven(hn::BitCast(d, hn::ShiftRight<32>(hn::BitCast(d64, x))), factor);
  return hn::ShiftRightSame(hn::OddEven(hn::BitCast(d, odd), hn::BitCast(d, even)), by.shift);
}

// The product of lanes whose values and product stay below 65536.
HWY_INLINE V32 MulLow(V32 a, V32 b) {
  const U32 d;
  const hn::Repartition<uint16_t, U32> d16;
  return hn::BitCast(d, hn::BitCast(d16, a) * hn::BitCast(d16, b));
}

template <int32_t kType, bool kWeighted>
void GainRow(const GainFilter& filter, const Row& row) {
  const U32 d;
  const U8 d8;
  const hn::RebindToSigned<U32> di;
  const hn::RebindToFloat<U32> df;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d)), window = 2 * filter.radius + 1;
  const Divisor area(static_cast<uint32_t>(window * window));
  const V32 half = hn::Set(d, static_cast<uint32_t>(window * window / 2)), full = hn::Set(d, 255);
  const V32 one = hn::Set(d, 1), rounding = hn::Set(d, 128), dark = hn::Set(d, 64);
  const V32 strength = hn::Set(d, static_cast<uint32_t>(filter.strength));
  const auto eps = hn::Set(df, filter.eps);
  const auto to_float = [&](V32 v) HWY_ATTR { return hn::ConvertTo(df, hn::BitCast(di, v)); };

  for (int64_t start = 0; start < row.width; start += lanes) {
    const int64_t x = std::min(start, row.width - lanes);  // the last vector repeats pixels of the one before
    const V32 sum = hn::LoadU(d, row.total + x + window) - hn::LoadU(d, row.total + x);
    const V32 squares = hn::LoadU(d, row.total_squares + x + window) - hn::LoadU(d, row.total_squares + x);
    const V32 mean = Divide(sum + half, area);
    const auto difference = hn::BitCast(di, Divide(squares + half, area) - MulLow(mean, mean));
    const V32 variance = hn::BitCast(d, hn::Max(difference, hn::Zero(di)));

    const auto v = to_float(variance);
    auto held = eps;
    if constexpr (kType == kGainSquare) held = eps / to_float(variance + one);
    if constexpr (kType == kGainCube) held = eps / to_float(variance * variance + one);
    const V32 kept = hn::BitCast(d, hn::ConvertTo(di, v * hn::Set(df, 255.0f) / (v + held)));

    V32 share = strength;
    if constexpr (kWeighted)
      share = hn::ShiftRight<8>(MulLow(strength, hn::PromoteTo(d, hn::LoadU(d8, row.weight + x))));
    V32 k = hn::ShiftRight<8>(MulLow(share, full - kept));
    if constexpr (kType != kGainSquare) k = hn::ShiftRight<6>(MulLow(hn::Min(mean, dark), k));
    const V32 offset = hn::ShiftRight<8>(MulLow(mean, k + one) + rounding);
    hn::StoreU(hn::DemoteTo(d8, hn::BitCast(di, full - k)), d8, row.gain + x);
    hn::StoreU(hn::DemoteTo(d8, hn::BitCast(di, offset)), d8, row.offset + x);
  }
}

bool VectorGainRow(const GainFilter& filter, const Row& row) {
  if (row.width < static_cast<int64_t>(hn::Lanes(U32()))) return false;
  const bool weighted = filter.weight != nullptr;
  if (filter.type == kGainVariance)
    weighted ? GainRow<kGainVariance, true>(filter, row) : GainRow<kGainVariance, false>(filter, row);
  else if (filter.type == kGainSquare)
    weighted ? GainRow<kGainSquare, true>(filter, row) : GainRow<kGainSquare, false>(filter, row);
  else
    GainRow<kGainCube, true>(filter, row);
  return true;
}

// The compiler makes vectors of these two; they stand here to be compiled for each processor.
void BlendRow(const uint8_t* source, const uint8_t* gain, const uint8_t* offset, int64_t width, uint8_t* destination) {
  for (int64_t x = 0; x < width; ++x) {
    const int32_t sum = offset[x] + ((source[x] * gain[x] + 128) >> 8);
    destination[x] = static_cast<uint8_t>(std::min(sum, 255));
  }
}

void BlendRowHalf(const uint8_t* source, const uint8_t* gain, const uint8_t* offset, int64_t width,
                  uint8_t* destination) {
  for (int64_t x = 0; x < width / 2; ++x) {
    const int32_t g = gain[x], o = offset[x];
    const int32_t left = o + ((source[2 * x] * g + 128) >> 8), right = o + ((source[2 * x + 1] * g + 128) >> 8);
    destination[2 * x] = static_cast<uint8_t>(std::min(left, 255));
    destination[2 * x + 1] = static_cast<uint8_t>(std::min(right, 255));
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace skin_soften
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace skin_soften {
namespace {

HWY_EXPORT(MoveColumns);
HWY_EXPORT(VectorGainRow);
HWY_EXPORT(BlendRow);
HWY_EXPORT(BlendRowHalf);

const uint8_t* SourceRow(const BK_Plane& source, int64_t y) {
  return source.data + std::clamp<int64_t>(y, 0, source.height - 1) * source.pitch;
}

template <typename Sum>
void MoveWindow(const BK_Plane& source, int64_t enter, int64_t leave, const WindowSums<Sum>& sums) {
  const uint8_t *in = SourceRow(source, enter), *out = SourceRow(source, leave);
  if (in == out) return;
  if constexpr (sizeof(Sum) == 4) {
    HWY_DYNAMIC_DISPATCH(MoveColumns)(in, out, source.width, sums.column, sums.column_squares);
  } else {
    for (int64_t x = 0; x < source.width; ++x) {
      sums.column[x] += static_cast<Sum>(in[x]) - out[x];
      sums.column_squares[x] += static_cast<Sum>(in[x]) * in[x] - static_cast<Sum>(out[x]) * out[x];
    }
  }
}

template <typename Sum>
void StartWindow(const BK_Plane& source, int64_t y, int64_t radius, const WindowSums<Sum>& sums) {
  std::fill_n(sums.column, source.width, Sum{0});
  std::fill_n(sums.column_squares, source.width, Sum{0});
  for (int64_t j = y - radius; j <= y + radius; ++j) {
    const uint8_t* row = SourceRow(source, j);
    for (int64_t x = 0; x < source.width; ++x) {
      sums.column[x] += row[x];
      sums.column_squares[x] += static_cast<Sum>(row[x]) * row[x];
    }
  }
}

template <typename Sum>
void RunTotals(int64_t width, int64_t radius, const WindowSums<Sum>& sums) {
  Sum sum = 0, squares = 0;
  Sum *total = sums.total, *total_squares = sums.total_squares;
  const auto add = [&](int64_t x) {
    *total++ = sum;
    *total_squares++ = squares;
    sum += sums.column[x];
    squares += sums.column_squares[x];
  };
  for (int64_t i = 0; i < radius; ++i) add(0);
  for (int64_t x = 0; x < width; ++x) add(x);
  for (int64_t i = 0; i < radius; ++i) add(width - 1);
  *total = sum;
  *total_squares = squares;
}

template <typename Sum>
Result FilterRows(TMemHandle memory, const GainFilter& filter, int64_t first, int64_t end) {
  const BK_Plane& source = *filter.source;
  const int64_t width = source.width, radius = filter.radius, window = 2 * radius + 1;
  const int64_t total_length = width + window;
  MemBlock<Sum> block(memory, 2 * (width + total_length));
  if (!block) return kErrorNoMemory;
  const WindowSums<Sum> sums = {block.get(), block.get() + width, block.get() + 2 * width,
                                block.get() + 2 * width + total_length};

  for (int64_t y = first; y < end; ++y) {
    if (y == first)
      StartWindow(source, y, radius, sums);
    else
      MoveWindow(source, y + radius, y - radius - 1, sums);
    RunTotals(width, radius, sums);

    const uint8_t* weight = filter.weight != nullptr ? filter.weight->data + y * filter.weight->pitch : nullptr;
    uint8_t* gain = filter.gain->data + y * filter.gain->pitch;
    uint8_t* offset = filter.offset->data + y * filter.offset->pitch;
    if constexpr (sizeof(Sum) == 4) {
      const Row row = {sums.total, sums.total_squares, weight, gain, offset, width};
      if (HWY_DYNAMIC_DISPATCH(VectorGainRow)(filter, row)) continue;
    }
    for (int64_t x = 0; x < width; ++x) {
      const Sum sum = sums.total[x + window] - sums.total[x];
      const Sum squares = sums.total_squares[x + window] - sums.total_squares[x];
      const Pixel pixel =
          GainOf(filter, sum, squares, static_cast<uint64_t>(window * window), weight != nullptr ? weight[x] : 255);
      gain[x] = pixel.gain;
      offset[x] = pixel.offset;
    }
  }
  return kOk;
}

}  // namespace

Result FilterGainRows(TMemHandle memory, const GainFilter& unscaled, int64_t first, int64_t end) {
  if (first >= end || unscaled.source->width < 1) return kOk;
  GainFilter filter = unscaled;
  filter.eps *= filter.type == kGainVariance ? 1.0f : filter.type == kGainSquare ? 100.0f : 10000.0f;
  return filter.radius <= kVectorRadius ? FilterRows<uint32_t>(memory, filter, first, end)
                                        : FilterRows<uint64_t>(memory, filter, first, end);
}

void BlendRows(const BK_Plane& source, const BK_Plane& gain, const BK_Plane& offset, const BK_Plane& destination,
               int64_t first, int64_t end, bool half_size) {
  const int64_t shift = half_size ? 1 : 0;
  if (half_size) end = std::min(end, source.height & ~int64_t{1});
  for (int64_t y = first; y < end; ++y) {
    const uint8_t* from = source.data + y * source.pitch;
    const uint8_t* g = gain.data + (y >> shift) * gain.pitch;
    const uint8_t* o = offset.data + (y >> shift) * offset.pitch;
    uint8_t* to = destination.data + y * destination.pitch;
    if (half_size)
      HWY_DYNAMIC_DISPATCH(BlendRowHalf)(from, g, o, source.width, to);
    else
      HWY_DYNAMIC_DISPATCH(BlendRow)(from, g, o, source.width, to);
  }
}

}  // namespace skin_soften
#endif
