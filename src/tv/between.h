// For linear interpolation between samples.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/saturate.h"

namespace tv {

// Between which samples a drawn one lies: `weight` (in 2048 parts) of the one behind `first`.
struct Between {
  int32_t first, weight;
  Between(double at, int32_t count) {
    at = std::clamp(at, 0.0, static_cast<double>(count - 1));
    first = std::max(std::min(static_cast<int32_t>(at), count - 2), 0);
    weight = SaturatingRound<int32_t>((at - first) * 2048);
  }
};

}  // namespace tv
