// The colour arithmetic of one pixel. Row functions use it for what no vector covers.
#pragma once

#include <cmath>

#include "imgconv/rows.h"
#include "platform/saturate.h"

namespace imgconv {

struct Rgb {
  int r, g, b;
};

template <ToRgbForm form>
inline Rgb PixelToRgb(int y, int u, int v) {
  u -= 128;
  v -= 128;
  if constexpr (form == ToRgbForm::kJoint) {
    return {Byte((32 * y + 45 * v + 16) >> 5), Byte((32 * y - (11 * u + 23 * v) + 16) >> 5),
            Byte((32 * y + 57 * u + 16) >> 5)};
  } else if constexpr (form == ToRgbForm::kTerm) {
    return {Byte(y + ((45 * v) >> 5)), Byte(y - (((23 * v) >> 5) + ((11 * u) >> 5))), Byte(y + ((57 * u) >> 5))};
  } else {
    const auto luma = static_cast<float>(y), blue = static_cast<float>(u), red = static_cast<float>(v);
    return {Byte(static_cast<int>(luma + 1.402f * red)), Byte(static_cast<int>(luma - 0.714f * red - 0.344f * blue)),
            Byte(static_cast<int>(luma + 1.772f * blue))};
  }
}

// Chroma is factor x difference >> shift.
struct ChromaScale {
  int u_factor, u_shift, v_factor, v_shift;
};

template <ToYuvForm form>
inline constexpr ChromaScale kChromaScale = form == ToYuvForm::kFixedBgra   ? ChromaScale{1, 1, 7, 3}
                                            : form == ToYuvForm::kFixedRgba ? ChromaScale{9, 4, 23, 5}
                                                                            : ChromaScale{9, 4, 91, 7};

inline int FixedLuma(Rgb p) { return (19 * p.r + 38 * p.g + 7 * p.b) >> 6; }

template <ToYuvForm form>
inline int PixelToY(Rgb p) {
  if constexpr (form != ToYuvForm::kFloat) return FixedLuma(p);
  return Byte(static_cast<int>(static_cast<float>(std::fma(p.b, 0.114, std::fma(p.g, 0.587, p.r * 0.299)))));
}

template <ToYuvForm form>
inline void PixelToChroma(Rgb p, uint8_t* u, uint8_t* v) {
  if constexpr (form != ToYuvForm::kFloat) {
    constexpr ChromaScale scale = kChromaScale<form>;
    const int y = FixedLuma(p);
    *u = Byte(((p.b - y) * scale.u_factor >> scale.u_shift) + 128);
    *v = Byte(((p.r - y) * scale.v_factor >> scale.v_shift) + 128);
  } else {
    *u = Byte(static_cast<int>(std::fma(p.b, 0.5, std::fma(p.g, -0.3313, p.r * -0.1687))) + 128);
    *v = Byte(static_cast<int>(std::fma(p.b, -0.0813, std::fma(p.g, -0.4187, p.r * 0.5))) + 128);
  }
}

constexpr bool IsWord(Order order) { return BytesOf(order).size == 2; }

template <Order order>
inline Rgb LoadPixel(const uint8_t* p) {
  if constexpr (IsWord(order)) {
    const int word = p[0] | p[1] << 8, upper = word >> 11, g = word >> 5 & 63, lower = word & 31;
    const int high = upper << 3 | upper >> 2, low = lower << 3 | lower >> 2, green = g << 2 | g >> 4;
    return order == Order::kRedHigh ? Rgb{high, green, low} : Rgb{low, green, high};
  } else {
    constexpr OrderBytes at = BytesOf(order);
    return {p[at.r], p[at.g], p[at.b]};
  }
}

template <Order order>
inline void StorePixel(Rgb pixel, uint8_t alpha, uint8_t* p) {
  if constexpr (IsWord(order)) {
    const int high = order == Order::kRedHigh ? pixel.r : pixel.b, low = order == Order::kRedHigh ? pixel.b : pixel.r;
    const int word = high >> 3 << 11 | pixel.g >> 2 << 5 | low >> 3;
    p[0] = static_cast<uint8_t>(word);
    p[1] = static_cast<uint8_t>(word >> 8);
  } else {
    constexpr OrderBytes at = BytesOf(order);
    p[at.r] = static_cast<uint8_t>(pixel.r);
    p[at.g] = static_cast<uint8_t>(pixel.g);
    p[at.b] = static_cast<uint8_t>(pixel.b);
    if constexpr (at.a >= 0) p[at.a] = alpha;
  }
}

}  // namespace imgconv
