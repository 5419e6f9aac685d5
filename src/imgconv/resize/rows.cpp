#include "imgconv/resize/rows.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "imgconv/resize/rows.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include <cstring>

#include "hwy/highway.h"

HWY_BEFORE_NAMESPACE();
namespace imgconv {
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

using Window = hn::FixedTag<uint8_t, 16>;
using Eight = hn::FixedTag<uint16_t, 8>;

void AcrossOneByOne(const uint8_t* source, uint16_t* out, int32_t first, int32_t count, const uint16_t* left,
                    const uint16_t* right, const uint16_t* fx) {
  for (int32_t i = first; i < count; ++i)
    out[i] = static_cast<uint16_t>(256 * source[left[i]] + fx[i] * (source[right[i]] - source[left[i]]));
}

// Where eight outputs find their two taps each, in up to four windows of 16 source bytes.
struct Places {
  hn::Vec<Window> in[4];
};

template <int windows>
HWY_INLINE Places PlacesIn(hn::Vec<Window> index) {
  const Window d;
  Places places = {{index, index, index, index}};
  for (int k = 0; k < windows && windows > 1; ++k) {
    places.in[k] = hn::Sub(index, hn::Set(d, static_cast<uint8_t>(16 * k)));
#if HWY_ARCH_X86
    // Here only the highest bit makes a shuffle give 0, on Arm every index from 16 on does.
    places.in[k] = hn::SaturatedAdd(places.in[k], hn::Set(d, 0x70));
#endif
  }
  return places;
}

template <int windows>
HWY_INLINE void Eight8(const uint8_t* window, const Places& places, hn::Vec<Eight> weights, uint16_t* out) {
  const Eight d;
  auto bytes = hn::TableLookupBytesOr0(hn::LoadU(Window(), window), places.in[0]);
  for (int k = 1; k < windows; ++k)
    bytes = hn::Or(bytes, hn::TableLookupBytesOr0(hn::LoadU(Window(), window + 16 * k), places.in[k]));
  const auto taps = hn::BitCast(d, bytes);  // left in the lower byte, right in the upper
  const auto difference = hn::Sub(hn::ShiftRight<8>(taps), hn::And(taps, hn::Set(d, 255)));
  hn::StoreU(hn::Add(hn::ShiftLeft<8>(taps), hn::Mul(difference, weights)), d, out);
}

struct Row {
  const uint8_t* source;
  uint16_t* out;
};

template <int windows, int rows>
HWY_INLINE void Group(const Row (&row)[rows], int32_t base, int32_t i, hn::Vec<Window> index, hn::Vec<Eight> weights) {
  const Places places = PlacesIn<windows>(index);
  for (const Row& own : row) Eight8<windows>(own.source + base, places, weights, own.out + i);
}

// One or two source rows at once: they share the search for the taps.
template <int rows>
HWY_INLINE void AcrossRows(const Row (&row)[rows], int32_t count, const uint16_t* HWY_RESTRICT left,
                           const uint16_t* HWY_RESTRICT right, const uint16_t* HWY_RESTRICT fx) {
  const Eight d;
  const int32_t end = count > 0 ? right[count - 1] + 1 : 0;  // no window reaches beyond the last tap
  int32_t done = 0;
  while (count >= 8 && done < count) {
    const int32_t i = done + 8 > count ? count - 8 : done;
    done = i + 8;
    const int32_t windows = (right[i + 7] - left[i]) / 16 + 1;
    const int32_t base = left[i] + 16 * windows > end ? end - 16 * windows : left[i];
    if (windows > 4 || base < 0) {
      for (const Row& own : row) AcrossOneByOne(own.source, own.out, i, i + 8, left, right, fx);
      continue;
    }
    const auto index =
        hn::BitCast(Window(), hn::Sub(hn::Add(hn::LoadU(d, left + i), hn::ShiftLeft<8>(hn::LoadU(d, right + i))),
                                      hn::Set(d, static_cast<uint16_t>(257 * base))));
    const auto weights = hn::LoadU(d, fx + i);
    if (windows == 1) {
      Group<1>(row, base, i, index, weights);
    } else if (windows == 2) {
      Group<2>(row, base, i, index, weights);
    } else if (windows == 3) {
      Group<3>(row, base, i, index, weights);
    } else {
      Group<4>(row, base, i, index, weights);
    }
  }
  for (const Row& own : row) AcrossOneByOne(own.source, own.out, done, count, left, right, fx);
}

void Across(const uint8_t* source, uint16_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
            const uint16_t* fx) {
  AcrossRows<1>({{source, out}}, count, left, right, fx);
}

void AcrossTwo(const uint8_t* upper, const uint8_t* lower, uint16_t* upper_out, uint16_t* lower_out, int32_t count,
               const uint16_t* left, const uint16_t* right, const uint16_t* fx) {
  AcrossRows<2>({{upper, upper_out}, {lower, lower_out}}, count, left, right, fx);
}

// The smaller value plus a share of the difference: all of it fits in 16 bits, and the result is the exact one.
void Blend(const uint16_t* HWY_RESTRICT a, const uint16_t* HWY_RESTRICT b, uint8_t* HWY_RESTRICT destination,
           int32_t count, int32_t weight) {
  if (weight == 0 || weight == 256) {
    const uint16_t* row = weight == 0 ? a : b;
    for (int32_t i = 0; i < count; ++i) destination[i] = static_cast<uint8_t>(row[i] >> 8);
    return;
  }
  const hn::ScalableTag<uint16_t> d;
  const hn::RebindToSigned<decltype(d)> signed_words;
  const hn::Rebind<uint8_t, decltype(d)> bytes;
  const auto step = static_cast<int32_t>(hn::Lanes(d));
  const auto up = hn::Set(d, static_cast<uint16_t>(weight << 8));
  const auto down = hn::Set(d, static_cast<uint16_t>((256 - weight) << 8));
  int32_t i = 0;
  for (; i + step <= count; i += step) {
    const auto first = hn::LoadU(d, a + i), second = hn::LoadU(d, b + i);
    const auto low = hn::Min(first, second), difference = hn::Sub(hn::Max(first, second), low);
    const auto share = hn::MulHigh(difference, hn::IfThenElse(hn::Eq(low, first), up, down));
    hn::StoreU(hn::DemoteTo(bytes, hn::BitCast(signed_words, hn::ShiftRight<8>(hn::Add(low, share)))), bytes,
               destination + i);
  }
  for (; i < count; ++i) destination[i] = static_cast<uint8_t>((a[i] * (256 - weight) + b[i] * weight) >> 16);
}

void Mean(const uint8_t* HWY_RESTRICT upper, const uint8_t* HWY_RESTRICT lower, uint8_t* HWY_RESTRICT destination,
          int32_t count, int32_t step) {
  int32_t i = 0;
  if (step == 2) {
    const hn::ScalableTag<uint16_t> d;
    const hn::Repartition<uint8_t, decltype(d)> packed;
    const hn::Rebind<uint8_t, decltype(d)> bytes;
    const auto lanes = static_cast<int32_t>(hn::Lanes(d));
    const auto low = hn::Set(d, 255);
    for (; i + lanes <= count; i += lanes) {
      const auto a = hn::BitCast(d, hn::LoadU(packed, upper + 2 * i)),
                 b = hn::BitCast(d, hn::LoadU(packed, lower + 2 * i));
      const auto sum =
          hn::Add(hn::Add(hn::And(a, low), hn::And(b, low)), hn::Add(hn::ShiftRight<8>(a), hn::ShiftRight<8>(b)));
      hn::StoreU(hn::DemoteTo(bytes, hn::BitCast(hn::RebindToSigned<decltype(d)>(), hn::ShiftRight<2>(sum))), bytes,
                 destination + i);
    }
  } else if (step == 4) {  // the lower two bytes of each four
    const hn::ScalableTag<int32_t> d;
    const hn::Repartition<uint8_t, decltype(d)> packed;
    const hn::Rebind<uint8_t, decltype(d)> bytes;
    const auto lanes = static_cast<int32_t>(hn::Lanes(d));
    const auto low = hn::Set(d, 255);
    // The last load would reach two bytes beyond the last pair.
    for (; i + lanes < count; i += lanes) {
      const auto pairs = [&](const uint8_t* row) {
        const auto four = hn::BitCast(d, hn::LoadU(packed, row + 4 * i));
        return hn::Add(hn::And(four, low), hn::And(hn::ShiftRight<8>(four), low));
      };
      hn::StoreU(hn::DemoteTo(bytes, hn::ShiftRight<2>(hn::Add(pairs(upper), pairs(lower)))), bytes, destination + i);
    }
  }
  for (; i < count; ++i) {
    const int64_t x = int64_t{i} * step;
    destination[i] = static_cast<uint8_t>((upper[x] + upper[x + 1] + lower[x] + lower[x + 1]) >> 2);
  }
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace imgconv
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace imgconv {

HWY_EXPORT(Across);
HWY_EXPORT(AcrossTwo);
HWY_EXPORT(Blend);
HWY_EXPORT(Mean);

static void RowAcross(const uint8_t* source, uint16_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
                      const uint16_t* fx) {
  HWY_DYNAMIC_DISPATCH(Across)(source, out, count, left, right, fx);
}

static void RowsBlended(const uint16_t* a, const uint16_t* b, uint8_t* destination, int32_t count, int32_t weight) {
  HWY_DYNAMIC_DISPATCH(Blend)(a, b, destination, count, weight);
}

void TwoRowsBilinear(const uint8_t* upper, const uint8_t* lower, uint16_t* upper_out, uint16_t* lower_out,
                     int32_t count, const Columns& columns) {
  HWY_DYNAMIC_DISPATCH(AcrossTwo)(upper, lower, upper_out, lower_out, count, columns.left, columns.right, columns.fx);
}

void MeanOfPairs(const uint8_t* upper, const uint8_t* lower, uint8_t* destination, int32_t count, int32_t step) {
  HWY_DYNAMIC_DISPATCH(Mean)(upper, lower, destination, count, step);
}

void FillColumns(const Columns& columns, int32_t source_width, int32_t destination_width, Rounding rounding) {
  const float scale = static_cast<float>(source_width) / static_cast<float>(destination_width);
  for (int32_t x = 0; x < destination_width; ++x) {
    const float middle = static_cast<float>(x) + 0.5f, centre = middle * scale;
    const bool once = rounding == Rounding::kOnce;
    const Taps taps = TapsAround(once ? std::fma(middle, scale, -0.5f) : centre - 0.5f,
                                 once ? std::fma(middle, scale, 0.5f) : centre + 0.5f, source_width);
    columns.left[x] = static_cast<uint16_t>(taps.first);
    columns.right[x] = static_cast<uint16_t>(taps.second);
    columns.fx[x] = static_cast<uint16_t>(taps.weight);
  }
}

}  // namespace imgconv

void RSZ_RowBilinear(const uint8_t* source, uint16_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
                     const uint16_t* fx) {
  imgconv::RowAcross(source, out, count, left, right, fx);
}

void RSZ_RowNearest(const uint8_t* source, uint8_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
                    const uint16_t* fx) {
  for (int32_t i = 0; i < count; ++i) out[i] = source[fx[i] <= 127 ? left[i] : right[i]];
}

void RSZ_BlendRows(const uint16_t* a, const uint16_t* b, uint8_t* destination, int32_t count, int32_t weight) {
  imgconv::RowsBlended(a, b, destination, count, weight);
}

void RSZ_PickRows(const uint8_t* a, const uint8_t* b, uint8_t* destination, int32_t count, int32_t weight) {
  if (count > 0) std::memcpy(destination, weight <= 127 ? a : b, static_cast<size_t>(count));
}
#endif
