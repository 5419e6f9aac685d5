// Fills a region of a plane from a seed, however winding the region is.
#pragma once

#include <array>

#include "kit/image.h"

namespace kit {

// What belongs to a region: true for each value that does.
using ValueSet = std::array<bool, 256>;

template <typename Test>
ValueSet ValuesWhere(Test test) {
  ValueSet set = {};
  for (int value = 0; value < 256; ++value) set[value] = test(value);
  return set;
}

struct FilledRegion {
  int64_t count = 0;  // pixels painted
  Rect rect = {};     // around them; empty when there are none
};

// Paints all pixels of `region` that hang together with (x, y) over their sides; those that hold `value` already count
// as painted. kErrorNoMemory, with part of the region painted, when the stack can't grow. The plane's rectangle is
// neither read nor set.
Result FillRegion(TMemHandle memory, BK_Plane* plane, int64_t x, int64_t y, const ValueSet& region, uint8_t value,
                  FilledRegion* out = nullptr);

}  // namespace kit
