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

// Sums of `window` (odd) neighbouring entries, from `columns`[x] on, by doubling. `columns` has width + window - 1
// entries, and so has `work`.
template <typename Sum>
HWY_INLINE void AddWindow(const Sum* columns, int64_t window, int64_t width, Sum* work, Sum* out) {
  const Sum* from = columns;
  int64_t added = 1, length = width + window - 1;
  for (int64_t x = 0; x < width; ++x) out[x] = columns[x];
  for (int64_t step = 1; 2 * step <= window; from = work) {
    length -= step;
    for (int64_t x = 0; x < length; ++x) work[x] = from[x] + from[x + step];  // now of 2 * step entries
    step *= 2;
    if ((window & step) == 0) continue;
    for (int64_t x = 0; x < width; ++x) out[x] += work[x + added];
    added += step;
  }
}

struct Row {
  const uint32_t* sums;  // over the window, for each pixel
  const uint32_t* squares;
  const uint8_t* weight;
  uint8_t* gain;
  uint8_t* offset;
  int64_t width;
};

struct Pixel {
  uint8_t gain, offset;
};

// What the vector form below does, for one pixel.
inline Pixel GainOf(const SkinSoften_FilterBand& filter, uint64_t sum, uint64_t squares, uint64_t area,
                    uint32_t weight) {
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

void AddWindows(const uint32_t* columns, int64_t window, int64_t width, uint32_t* work, uint32_t* out) {
  AddWindow(columns, window, width, work, out);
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
void GainRow(const SkinSoften_FilterBand& filter, const Row& row) {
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
    const V32 sum = hn::LoadU(d, row.sums + x), squares = hn::LoadU(d, row.squares + x);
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

bool VectorGainRow(const SkinSoften_FilterBand& filter, const Row& row) {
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
HWY_EXPORT(AddWindows);
HWY_EXPORT(VectorGainRow);
HWY_EXPORT(BlendRow);
HWY_EXPORT(BlendRowHalf);

const uint8_t* SourceRow(const BK_Plane& source, int64_t y) {
  return source.data + std::clamp<int64_t>(y, 0, source.height - 1) * source.pitch;
}

// Sums over the window's rows for each column, with the border repeated, and over whole windows.
template <typename Sum>
class Window {
 public:
  Window(TMemHandle memory, const BK_Plane& source, int64_t radius)
      : source_(source), radius_(radius), length_(source.width + 2 * radius), block_(memory, 5 * length_) {}
  explicit operator bool() const { return static_cast<bool>(block_); }
  const Sum* sums() const { return block_.get() + 3 * length_; }
  const Sum* squares() const { return block_.get() + 4 * length_; }

  // Any row first, then one after the other.
  void MoveTo(int64_t y, bool first) {
    if (first)
      Start(y);
    else
      Move(SourceRow(source_, y + radius_), SourceRow(source_, y - radius_ - 1));
    for (Sum* columns : {Columns(), SquareColumns()}) {
      std::fill_n(columns, radius_, columns[radius_]);
      std::fill_n(columns + radius_ + source_.width, radius_, columns[radius_ + source_.width - 1]);
    }
    Add(Columns(), block_.get() + 3 * length_);
    Add(SquareColumns(), block_.get() + 4 * length_);
  }

 private:
  Sum* Columns() { return block_.get(); }
  Sum* SquareColumns() { return block_.get() + length_; }

  void Start(int64_t y) {
    std::fill_n(Columns(), 2 * length_, Sum{0});
    for (int64_t j = y - radius_; j <= y + radius_; ++j) {
      const uint8_t* row = SourceRow(source_, j);
      for (int64_t x = 0; x < source_.width; ++x) {
        Columns()[radius_ + x] += row[x];
        SquareColumns()[radius_ + x] += static_cast<Sum>(row[x]) * row[x];
      }
    }
  }
  void Move(const uint8_t* enter, const uint8_t* leave) {
    Sum *sums = Columns() + radius_, *squares = SquareColumns() + radius_;
    if constexpr (sizeof(Sum) == 4) {
      HWY_DYNAMIC_DISPATCH(MoveColumns)(enter, leave, source_.width, sums, squares);
    } else {
      for (int64_t x = 0; x < source_.width; ++x) {
        const Sum in = enter[x], out = leave[x];
        sums[x] += in - out;
        squares[x] += in * in - out * out;
      }
    }
  }
  void Add(const Sum* columns, Sum* out) {
    Sum* work = block_.get() + 2 * length_;
    if constexpr (sizeof(Sum) == 4)
      HWY_DYNAMIC_DISPATCH(AddWindows)(columns, 2 * radius_ + 1, source_.width, work, out);
    else
      AddWindow(columns, 2 * radius_ + 1, source_.width, work, out);
  }

  const BK_Plane& source_;
  int64_t radius_, length_;
  MemBlock<Sum> block_;
};

template <typename Sum>
Result FilterRows(TMemHandle memory, const SkinSoften_FilterBand& filter, int64_t first, int64_t end) {
  Window<Sum> window(memory, *filter.source, filter.radius);
  if (!window) return kErrorNoMemory;
  const int64_t width = filter.source->width, side = 2 * int64_t{filter.radius} + 1;
  for (int64_t y = first; y < end; ++y) {
    window.MoveTo(y, y == first);
    const uint8_t* weight = filter.weight != nullptr ? filter.weight->data + y * filter.weight->pitch : nullptr;
    uint8_t* gain = filter.gain->data + (y - filter.top) * filter.gain->pitch;
    uint8_t* offset = filter.offset->data + (y - filter.top) * filter.offset->pitch;
    if constexpr (sizeof(Sum) == 4) {
      const Row row = {window.sums(), window.squares(), weight, gain, offset, width};
      if (HWY_DYNAMIC_DISPATCH(VectorGainRow)(filter, row)) continue;
    }
    for (int64_t x = 0; x < width; ++x) {
      const Pixel pixel = GainOf(filter, window.sums()[x], window.squares()[x], static_cast<uint64_t>(side * side),
                                 weight != nullptr ? weight[x] : 255);
      gain[x] = pixel.gain;
      offset[x] = pixel.offset;
    }
  }
  return kOk;
}

}  // namespace

Result SkinSoften_LocalVarianceRows(TMemHandle memory, const SkinSoften_FilterBand& unscaled, int64_t first,
                                    int64_t end) {
  if (first >= end || unscaled.source->width < 1) return kOk;
  SkinSoften_FilterBand filter = unscaled;
  filter.eps *= filter.type == kGainVariance ? 1.0f : filter.type == kGainSquare ? 100.0f : 10000.0f;
  return filter.radius <= kVectorRadius ? FilterRows<uint32_t>(memory, filter, first, end)
                                        : FilterRows<uint64_t>(memory, filter, first, end);
}

void SkinSoften_BlendRows(const BK_Plane& source, const BK_Plane& gain, const BK_Plane& offset,
                          const BK_Plane& destination, bool half_size) {
  const int64_t shift = half_size ? 1 : 0, height = half_size ? source.height & ~int64_t{1} : source.height;
  for (int64_t y = 0; y < height; ++y) {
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
