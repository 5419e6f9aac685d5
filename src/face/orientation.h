// Which way up a face is: its eyes and mouth point down in code 1, right in 2, left in 3, up in 4. Codes 5 to 12 are
// the directions between these, 30 degrees apart; each counts as the nearest of the four.
#pragma once

#include <cstdint>

inline uint32_t LT_MapOrientationCode(uint32_t code) {
  constexpr uint8_t kNearest[] = {1, 2, 2, 4, 4, 3, 3, 1};
  return code >= 5 && code <= 12 ? kNearest[code - 5] : code;
}
