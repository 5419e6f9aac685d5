// Every pair of formats that can be converted, one row per pair.
#pragma once

#include <cstdint>

#include "imgconv/rows.h"

namespace imgconv {

enum class Kind : uint8_t { kToRgb, kToYuv, kRelay, kRepack, kQuarter };

struct Pair {
  uint32_t from, to;
  int8_t slot;  // in the striped conversion, or -1
  bool direct;  // offered by CVT_ConvertDirect
  Kind kind;
  uint8_t form;      // a ToRgbForm or ToYuvForm
  bool row_pairs;    // rows go in pairs that share the upper one's chroma; an odd last one is left alone
  bool all_columns;  // an odd last column is converted, too
  uint8_t min_width, min_height;
};

const Pair* FindPair(uint32_t from, uint32_t to);  // null when there is none

}  // namespace imgconv
