// The format table's own view of a format, for the files of this room.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

namespace imgconv {

// Orders of packed RGB. The two 16-bit words are named by their upper five bits.
enum class Order : uint8_t { kBgr, kRgb, kBgra, kArgb, kRgba, kBlueHigh, kRedHigh };

enum class Family : uint8_t {
  kCopyOnly,    // no layout that conversions know
  kRgb,         // one plane
  kPacked444,   // one plane, bytes Y, U, V
  kPacked422,   // one plane, four bytes a pixel pair
  kPlanar,      // Y and two planes of chroma
  kSemiPlanar,  // Y and one plane of chroma pairs
};

struct Layout {
  uint32_t code;
  uint8_t number;  // conversion number, 0 for none
  Family family;
  uint8_t pixel_bytes;  // in plane 0
  uint8_t right, down;  // a chroma sample serves 1 << right columns and 1 << down rows
  bool v_first;         // V before U, in planes and in pairs
  bool chroma_first;    // packed 4:2:2: chroma before luma
  Order order;          // packed RGB
};

const Layout* FindLayout(uint32_t code);  // null for an unknown code

}  // namespace imgconv
