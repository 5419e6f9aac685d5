#include "features/skin/smoothing/haar.h"

#include "platform/saturate.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "features/skin/smoothing/haar.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"

#ifndef BELVISTA_SKIN_HAAR
#define BELVISTA_SKIN_HAAR
namespace skin_soften {

// Two rows of a picture, the row of half size that belongs to them, and where the new ones go.
struct HaarRows {
  const uint8_t *top, *bottom, *half;
  uint8_t *to_top, *to_bottom;
  int64_t width;  // of the half row
};

}  // namespace skin_soften
#endif

HWY_BEFORE_NAMESPACE();
namespace skin_soften {
namespace HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

// Two neighbouring bytes lie in one 16-bit lane: left in the lower half, right in the upper.
using I16 = hn::ScalableTag<int16_t>;
using V16 = hn::Vec<I16>;

struct Block {
  V16 a, b, c, d;  // top left, top right, bottom left, bottom right
};

HWY_INLINE Block LoadBlock(const uint8_t* top, const uint8_t* bottom, int64_t x) {
  const I16 d;
  const hn::RebindToUnsigned<I16> du;
  const hn::Repartition<uint8_t, I16> d8;
  const auto upper = hn::BitCast(du, hn::LoadU(d8, top + 2 * x)),
             lower = hn::BitCast(du, hn::LoadU(d8, bottom + 2 * x));
  const auto low = hn::Set(du, 255);
  return {hn::BitCast(d, hn::And(upper, low)), hn::BitCast(d, hn::ShiftRight<8>(upper)),
          hn::BitCast(d, hn::And(lower, low)), hn::BitCast(d, hn::ShiftRight<8>(lower))};
}

HWY_INLINE void StorePairs(V16 left, V16 right, uint8_t* to) {
  const I16 d;
  const hn::Repartition<uint8_t, I16> d8;
  const V16 zero = hn::Zero(d), top = hn::Set(d, 255);
  left = hn::Min(hn::Max(left, zero), top);
  right = hn::Min(hn::Max(right, zero), top);
  hn::StoreU(hn::BitCast(d8, hn::Or(left, hn::ShiftLeft<8>(right))), d8, to);
}

void MeanRow(const uint8_t* top, const uint8_t* bottom, int64_t width, uint8_t* half) {
  const I16 d;
  const hn::Rebind<uint8_t, I16> d8;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  int64_t x = 0;
  for (; x + lanes <= width; x += lanes) {
    const Block p = LoadBlock(top, bottom, x);
    hn::StoreU(hn::DemoteTo(d8, hn::ShiftRight<2>(p.a + p.b + (p.c + p.d))), d8, half + x);
  }
  for (; x < width; ++x)
    half[x] = static_cast<uint8_t>((top[2 * x] + top[2 * x + 1] + bottom[2 * x] + bottom[2 * x + 1]) >> 2);
}

void ReturnRow(const HaarRows& rows) {
  const I16 d;
  const hn::Rebind<uint8_t, I16> d8;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  int64_t x = 0;
  for (; x + lanes <= rows.width; x += lanes) {
    const Block p = LoadBlock(rows.top, rows.bottom, x);
    const V16 mean = hn::ShiftRight<2>(p.a + p.b + (p.c + p.d));
    const V16 change = hn::PromoteTo(d, hn::LoadU(d8, rows.half + x)) - mean;
    StorePairs(p.a + change, p.b + change, rows.to_top + 2 * x);
    StorePairs(p.c + change, p.d + change, rows.to_bottom + 2 * x);
  }
  for (; x < rows.width; ++x) {
    const int32_t a = rows.top[2 * x], b = rows.top[2 * x + 1], c = rows.bottom[2 * x], e = rows.bottom[2 * x + 1];
    const int32_t change = rows.half[x] - ((a + b + c + e) >> 2);
    rows.to_top[2 * x] = Byte(a + change);
    rows.to_top[2 * x + 1] = Byte(b + change);
    rows.to_bottom[2 * x] = Byte(c + change);
    rows.to_bottom[2 * x + 1] = Byte(e + change);
  }
}

// Differences of columns, rows and diagonals, each a quarter rounded down.
void ReturnRow8(const HaarRows& rows) {
  const I16 d;
  const hn::Rebind<uint8_t, I16> d8;
  const int64_t lanes = static_cast<int64_t>(hn::Lanes(d));
  int64_t x = 0;
  for (; x + lanes <= rows.width; x += lanes) {
    const Block p = LoadBlock(rows.top, rows.bottom, x);
    const V16 mean = hn::PromoteTo(d, hn::LoadU(d8, rows.half + x));
    const V16 column = hn::ShiftRight<2>(p.a + p.c - (p.b + p.d)), row = hn::ShiftRight<2>(p.a + p.b - (p.c + p.d));
    const V16 diagonal = hn::ShiftRight<2>(p.a + p.d - (p.b + p.c));
    StorePairs(mean + column + row + diagonal, mean - column + row - diagonal, rows.to_top + 2 * x);
    StorePairs(mean + column - row - diagonal, mean - column - row + diagonal, rows.to_bottom + 2 * x);
  }
  for (; x < rows.width; ++x) {
    const int32_t a = rows.top[2 * x], b = rows.top[2 * x + 1], c = rows.bottom[2 * x], e = rows.bottom[2 * x + 1];
    const int32_t mean = rows.half[x], column = (a + c - b - e) >> 2, row = (a + b - c - e) >> 2;
    const int32_t diagonal = (a + e - b - c) >> 2;
    rows.to_top[2 * x] = Byte(mean + column + row + diagonal);
    rows.to_top[2 * x + 1] = Byte(mean - column + row - diagonal);
    rows.to_bottom[2 * x] = Byte(mean + column - row - diagonal);
    rows.to_bottom[2 * x + 1] = Byte(mean - column - row + diagonal);
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace skin_soften
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace skin_soften {
namespace {

HWY_EXPORT(MeanRow);
HWY_EXPORT(ReturnRow);
HWY_EXPORT(ReturnRow8);

bool IsHalf(const BK_Plane* half, const BK_Plane* full) {
  return half != nullptr && full != nullptr && half->width == full->width / 2 && half->height == full->height / 2;
}

Result Inverse(const BK_Plane* source, const BK_Plane* half, BK_Plane* destination, bool rounds_details) {
  if (!IsHalf(half, source) || !IsHalf(half, destination)) return kErrorInvalidArgument;
  for (int64_t y = 0; y < half->height; ++y) {
    const uint8_t* top = source->data + 2 * y * source->pitch;
    uint8_t* to = destination->data + 2 * y * destination->pitch;
    const HaarRows rows = {top, top + source->pitch,     half->data + y * half->pitch,
                           to,  to + destination->pitch, half->width};
    if (rounds_details)
      HWY_DYNAMIC_DISPATCH(ReturnRow8)(rows);
    else
      HWY_DYNAMIC_DISPATCH(ReturnRow)(rows);
  }
  return kOk;
}

}  // namespace
}  // namespace skin_soften

Result SkinSoften_HaarForward(const BK_Plane* source, BK_Plane* half) {
  using namespace skin_soften;
  if (!IsHalf(half, source)) return kErrorInvalidArgument;
  for (int64_t y = 0; y < half->height; ++y) {
    const uint8_t* top = source->data + 2 * y * source->pitch;
    HWY_DYNAMIC_DISPATCH(MeanRow)(top, top + source->pitch, half->width, half->data + y * half->pitch);
  }
  return kOk;
}

Result SkinSoften_HaarInverse(const BK_Plane* source, const BK_Plane* half, BK_Plane* destination) {
  return skin_soften::Inverse(source, half, destination, false);
}

Result SkinSoften_HaarInverseMasked(const BK_Plane* mask, int64_t scale, const BK_Plane* source, const BK_Plane* half,
                                    const float (&gains)[3], BK_Plane* destination) {
  using namespace skin_soften;
  if (!IsHalf(half, source) || !IsHalf(half, destination)) return kErrorInvalidArgument;
  int32_t full[3], shift = 0;
  for (int i = 0; i < 3; ++i) full[i] = SaturatingTruncate<int32_t>(gains[i] * 256.0f);
  while (int64_t{1} << shift < scale) ++shift;
  for (int64_t y = 0; y < half->height; ++y)
    for (int64_t x = 0; x < half->width; ++x) {
      const uint8_t *top = source->data + 2 * y * source->pitch + 2 * x, *bottom = top + source->pitch;
      const int32_t a = top[0], b = top[1], c = bottom[0], d = bottom[1];
      const int32_t m = mask != nullptr ? mask->data[(y >> shift) * mask->pitch + (x >> shift)] : 256;
      const auto lift = [&](int32_t difference, int i) {
        return difference * (((256 - m) * 256 + m * full[i] + 128) >> 8) >> 8;
      };
      const int32_t column = lift(a + c - b - d, 0), row = lift(a + b - c - d, 1), diagonal = lift(a + d - b - c, 2);
      const int32_t sum = 4 * half->data[y * half->pitch + x] + ((a + b + c + d) & 3);
      uint8_t *to = destination->data + 2 * y * destination->pitch + 2 * x, *below = to + destination->pitch;
      const auto quarter = [](int32_t v) { return Byte(v >> 2); };
      to[0] = quarter(sum + column + row + diagonal);
      to[1] = quarter(sum - column + row - diagonal);
      below[0] = quarter(sum + column - row - diagonal);
      below[1] = quarter(sum - column - row + diagonal);
    }
  return kOk;
}

Result SkinSoften_HaarInverse8(const BK_Plane* source, const BK_Plane* half, BK_Plane* destination) {
  return skin_soften::Inverse(source, half, destination, true);
}
#endif
