// Copies planes into larger ones, so that the loops over them need no edge tests.
#pragma once

#include "nn/cpu/net.h"

namespace nncpu {

struct Pads {
  int32_t top, bottom, left, right;
  int32_t type;  // 0: `value` all around, 1: the outermost samples are repeated
  float value;
};

// c planes of h x w, `pitch` values apart, into planes that the pads make larger, `toPitch` apart. 0, 290 or 292.
uint32_t MakeBorder(const float* from, int32_t c, int32_t h, int32_t w, int64_t pitch, const Pads& pads, float* to,
                    int64_t toPitch, bool log);

}  // namespace nncpu
