// The one way from floating point to integers: truncates toward zero, stops at the integer's limits, and makes 0 of
// what is not a number. That is what Arm's conversion does; a plain cast differs on x86 and is undefined in C++.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

template <typename Integer, typename Float>
inline Integer SaturatingTruncate(Float value) {
  static_assert(std::is_integral_v<Integer> && std::is_floating_point_v<Float>);
  using Limits = std::numeric_limits<Integer>;
  // The first value beyond the upper limit is a power of two, so every Float holds it exactly.
  constexpr Float beyond = static_cast<Float>(Limits::max() / 2 + 1) * 2;
  if (value >= beyond) return Limits::max();
  if (value <= static_cast<Float>(Limits::min())) return Limits::min();
  if (value != value) return 0;
  return static_cast<Integer>(value);
}

// Rounds halves away from zero first.
template <typename Integer, typename Float>
inline Integer SaturatingRound(Float value) {
  return SaturatingTruncate<Integer>(std::round(value));
}

// The nearest byte to a whole number.
template <typename Integer>
constexpr uint8_t Byte(Integer value) {
  static_assert(std::is_integral_v<Integer> && std::is_signed_v<Integer>);
  return static_cast<uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value);
}
