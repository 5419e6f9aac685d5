#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kit/line_rows.cpp"
#include "hwy/foreach_target.h"
// The target list comes first.
#include <type_traits>

#include "hwy/highway.h"
#include "kit/line_rows.h"

HWY_BEFORE_NAMESPACE();
namespace kit {
namespace HWY_NAMESPACE {
namespace {

// Half a unit more keeps exact quotients above the rounding of the reciprocal, for every 32-bit value and any area.
HWY_INLINE int32_t Quotient(int32_t value, double inverse) {
  return static_cast<int32_t>((value + (value < 0 ? -0.5 : 0.5)) * inverse);
}
HWY_INLINE int32_t UnsignedQuotient(uint32_t value, double inverse) {
  return static_cast<int32_t>((static_cast<int32_t>(value ^ 0x80000000u) + 2147483648.5) * inverse);
}

// Sums of unsigned 16-bit samples take all 32 bits.
template <typename Out>
HWY_INLINE void Divide(const uint32_t* HWY_RESTRICT sums, int32_t add, int64_t area, int64_t count,
                       Out* HWY_RESTRICT out) {
  const double inverse = 1.0 / static_cast<double>(area);
  const auto more = static_cast<uint32_t>(add);
  if constexpr (std::is_same_v<Out, uint16_t>) {
    for (int64_t x = 0; x < count; ++x) out[x] = static_cast<Out>(UnsignedQuotient(sums[x] + more, inverse));
  } else {
    for (int64_t x = 0; x < count; ++x)
      out[x] = static_cast<Out>(Quotient(static_cast<int32_t>(sums[x] + more), inverse));
  }
}

void Divide8(const uint32_t* s, int32_t add, int64_t area, int64_t n, uint8_t* out) { Divide(s, add, area, n, out); }
void DivideU16(const uint32_t* s, int32_t add, int64_t area, int64_t n, uint16_t* out) { Divide(s, add, area, n, out); }
void DivideS16(const uint32_t* s, int32_t add, int64_t area, int64_t n, int16_t* out) { Divide(s, add, area, n, out); }
void Divide32(const uint32_t* s, int32_t add, int64_t area, int64_t n, int32_t* out) { Divide(s, add, area, n, out); }

HWY_INLINE float Hold(float v, float least, float most) { return v < least ? least : v > most ? most : v; }
HWY_INLINE int32_t HoldByte(int32_t v) { return v < 0 ? 0 : v > 255 ? 255 : v; }
HWY_INLINE int16_t ToShort(float v) { return static_cast<int16_t>(static_cast<int32_t>(Hold(v, -32768, 32767))); }

void Fit16(const LineSums& sums, int64_t area, float eps, int64_t count, int16_t* HWY_RESTRICT a,
           int16_t* HWY_RESTRICT b) {
  const double inverse = 1.0 / static_cast<double>(area);
  const uint32_t* HWY_RESTRICT sum_g = sums.g;
  const uint32_t* HWY_RESTRICT sum_x = sums.x;
  const uint32_t* HWY_RESTRICT sum_gg = sums.gg;
  const uint32_t* HWY_RESTRICT sum_gx = sums.gx;
  for (int64_t i = 0; i < count; ++i) {
    const int32_t g = Quotient(static_cast<int32_t>(sum_g[i]), inverse);
    const int32_t x = Quotient(static_cast<int32_t>(sum_x[i]), inverse);
    const int32_t variance = UnsignedQuotient(sum_gg[i], inverse) - g * g;
    const int32_t covariance = UnsignedQuotient(sum_gx[i], inverse) - x * g;
    const float slope = static_cast<float>(covariance) / (eps + static_cast<float>(variance < 0 ? 0 : variance));
    a[i] = ToShort(slope * 256);
    b[i] = ToShort(static_cast<float>(x) - slope * static_cast<float>(g));
  }
}

void Follow16(const int16_t* HWY_RESTRICT a, const int16_t* HWY_RESTRICT b, const uint8_t* guide, const uint8_t* in,
              const uint8_t* HWY_RESTRICT weights, int32_t strength, int64_t count, uint8_t* out) {
  const auto follow = [=](int64_t i, int32_t by) {
    const int32_t q = HoldByte((a[i] * guide[i] >> 8) + b[i]);
    return static_cast<uint8_t>(in[i] + (by * (q - in[i]) >> 8));
  };
  if (weights == nullptr) {
    for (int64_t i = 0; i < count; ++i) out[i] = follow(i, strength);
  } else {
    for (int64_t i = 0; i < count; ++i) out[i] = follow(i, strength * weights[i] >> 8);
  }
}

void Fit32(const uint8_t* HWY_RESTRICT guide, const uint8_t* HWY_RESTRICT in, float eps, int64_t count,
           int32_t* HWY_RESTRICT a, int32_t* HWY_RESTRICT b) {
  constexpr float kSteepest = 1 << 20;  // only reached with an eps next to nothing
  for (int64_t i = 0; i < count; ++i) {
    const int32_t variance = b[i] - guide[i] * guide[i], covariance = a[i] - guide[i] * in[i];
    const float slope = static_cast<float>(covariance * 256) / (static_cast<float>(variance) + eps);
    a[i] = static_cast<int32_t>(Hold(slope, -kSteepest, kSteepest));
    b[i] = in[i] - (a[i] * guide[i] >> 8);
  }
}

void Follow32(const int32_t* HWY_RESTRICT a, const int32_t* HWY_RESTRICT b, int32_t step, const uint8_t* guide,
              const uint8_t* in, int32_t strength, int64_t count, uint8_t* out) {
  const auto follow = [=](int64_t x, int64_t at) {
    const int32_t q = HoldByte(b[at] + (guide[x] * a[at] >> 8));
    return static_cast<uint8_t>((q * strength + in[x] * (256 - strength)) >> 8);
  };
  if (step == 256) {
    for (int64_t x = 0; x < count; ++x) out[x] = follow(x, x);
  } else {
    for (int64_t x = 0; x < count; ++x) out[x] = follow(x, x * step >> 8);
  }
}

}  // namespace
}  // namespace HWY_NAMESPACE
}  // namespace kit
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace kit {

HWY_EXPORT(Divide8);
HWY_EXPORT(DivideU16);
HWY_EXPORT(DivideS16);
HWY_EXPORT(Divide32);
HWY_EXPORT(Fit16);
HWY_EXPORT(Follow16);
HWY_EXPORT(Fit32);
HWY_EXPORT(Follow32);

void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Divide8)(sums, add, area, count, out);
}
void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, uint16_t* out) {
  HWY_DYNAMIC_DISPATCH(DivideU16)(sums, add, area, count, out);
}
void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, int16_t* out) {
  HWY_DYNAMIC_DISPATCH(DivideS16)(sums, add, area, count, out);
}
void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, int32_t* out) {
  HWY_DYNAMIC_DISPATCH(Divide32)(sums, add, area, count, out);
}
void FitLine(const LineSums& sums, int64_t area, float eps, int64_t count, int16_t* a, int16_t* b) {
  HWY_DYNAMIC_DISPATCH(Fit16)(sums, area, eps, count, a, b);
}
void FollowLine(const int16_t* a, const int16_t* b, const uint8_t* guide, const uint8_t* in, const uint8_t* weights,
                int32_t strength, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Follow16)(a, b, guide, in, weights, strength, count, out);
}
void FitLine(const uint8_t* guide, const uint8_t* in, float eps, int64_t count, int32_t* a, int32_t* b) {
  HWY_DYNAMIC_DISPATCH(Fit32)(guide, in, eps, count, a, b);
}
void FollowLine(const int32_t* a, const int32_t* b, int32_t step, const uint8_t* guide, const uint8_t* in,
                int32_t strength, int64_t count, uint8_t* out) {
  HWY_DYNAMIC_DISPATCH(Follow32)(a, b, step, guide, in, strength, count, out);
}

}  // namespace kit
#endif
