#include "imgconv/pairs.h"

#include "imgconv/formats.h"

namespace imgconv {
namespace {

constexpr int8_t kDirect = -1;  // no slot

constexpr Pair ToRgb(uint32_t from, uint32_t to, int8_t slot, ToRgbForm form) {
  return {from, to, slot, true, Kind::kToRgb, static_cast<uint8_t>(form), true, false, 2, 2};
}
// 4:2:2 sources: every row has its own chroma.
constexpr Pair RowsToRgb(uint32_t from, uint32_t to, int8_t slot, ToRgbForm form, uint8_t min_height) {
  return {from, to, slot, true, Kind::kToRgb, static_cast<uint8_t>(form), false, false, 2, min_height};
}
constexpr Pair ToYuv(uint32_t from, uint32_t to, int8_t slot, ToYuvForm form = ToYuvForm::kFixed) {
  return {from, to, slot, true, Kind::kToYuv, static_cast<uint8_t>(form), false, true, 2, 2};
}
// Whole pixel pairs: packed 4:2:2 and 0x603.
constexpr Pair ToYuvPairs(uint32_t from, uint32_t to, int8_t slot) {
  return {from, to, slot, true, Kind::kToYuv, static_cast<uint8_t>(ToYuvForm::kFixed), false, false, 2, 1};
}
constexpr Pair Relay(uint32_t from, uint32_t to, int8_t slot, bool direct = true) {
  return {from, to, slot, direct, Kind::kRelay, 0, true, false, 2, 2};
}
constexpr Pair RelayRows(uint32_t from, uint32_t to, int8_t slot) {
  return {from, to, slot, true, Kind::kRelay, 0, false, false, 2, 2};
}
constexpr Pair Repack(uint32_t from, uint32_t to, uint8_t least) {
  return {from, to, kDirect, true, Kind::kRepack, 0, false, true, least, least};
}
constexpr Pair Quarter(uint32_t from, uint32_t to) {
  return {from, to, kDirect, true, Kind::kQuarter, 0, false, false, 2, 2};
}
constexpr Pair AllColumnsToRgb(uint32_t from, uint32_t to, ToRgbForm form) {
  return {from, to, kDirect, true, Kind::kToRgb, static_cast<uint8_t>(form), false, true, 2, 2};
}

constexpr auto kJoint = ToRgbForm::kJoint, kTerm = ToRgbForm::kTerm, kSingle = ToRgbForm::kSingle;

constexpr Pair kPairs[] = {
    // YUV to packed RGB.
    ToRgb(0x802, 0x305, 0, kJoint),
    ToRgb(0x802, 0x204, 1, kTerm),
    ToRgb(0x802, 0x201, 2, kJoint),
    ToRgb(0x802, 0x302, 4, kSingle),
    ToRgb(0x801, 0x305, 7, kTerm),
    ToRgb(0x801, 0x302, 8, kTerm),
    ToRgb(0x801, 0x201, 9, kJoint),
    ToRgb(0x601, 0x305, 10, kTerm),
    ToRgb(0x601, 0x204, 11, kTerm),
    ToRgb(0x601, 0x302, 14, kTerm),
    ToRgb(0x601, 0x201, 15, kTerm),
    ToRgb(0x802, 0x304, kDirect, kJoint),
    ToRgb(0x802, 0x101, kDirect, kJoint),
    ToRgb(0x802, 0x105, kDirect, kJoint),
    RowsToRgb(0x803, 0x302, 42, kTerm, 2),
    RowsToRgb(0x803, 0x305, 44, kTerm, 2),
    RowsToRgb(0x501, 0x201, 45, kJoint, 1),
    RowsToRgb(0x501, 0x204, kDirect, kTerm, 1),
    RowsToRgb(0x501, 0x305, kDirect, kTerm, 1),
    AllColumnsToRgb(0x605, 0x201, kTerm),
    AllColumnsToRgb(0x605, 0x204, kTerm),
    // Packed RGB to YUV.
    ToYuv(0x305, 0x802, 16, ToYuvForm::kFloat),
    ToYuv(0x305, 0x801, 17),
    ToYuv(0x305, 0x601, 18),
    ToYuv(0x302, 0x802, 19, ToYuvForm::kFloat),
    ToYuv(0x302, 0x801, 20),
    ToYuv(0x302, 0x601, 21),
    ToYuv(0x204, 0x601, 22),
    ToYuv(0x201, 0x601, 23),
    ToYuv(0x201, 0x802, 24),
    ToYuv(0x201, 0x801, 25),
    ToYuv(0x302, 0x803, 41, ToYuvForm::kFixedBgra),
    ToYuv(0x305, 0x803, 43, ToYuvForm::kFixedRgba),
    ToYuv(0x204, 0x801, kDirect),
    ToYuv(0x204, 0x802, kDirect),
    ToYuv(0x101, 0x802, kDirect),
    ToYuv(0x105, 0x802, kDirect),
    ToYuv(0x304, 0x802, kDirect),
    {0x204, 0x608, kDirect, true, Kind::kToYuv, static_cast<uint8_t>(ToYuvForm::kFixed), false, true, 1, 1},
    ToYuvPairs(0x201, 0x603, kDirect),
    ToYuvPairs(0x204, 0x603, kDirect),
    ToYuvPairs(0x201, 0x501, 46),
    ToYuvPairs(0x201, 0x502, kDirect),
    ToYuvPairs(0x201, 0x503, kDirect),
    ToYuvPairs(0x201, 0x504, kDirect),
    ToYuvPairs(0x204, 0x501, kDirect),
    ToYuvPairs(0x204, 0x502, kDirect),
    ToYuvPairs(0x204, 0x503, kDirect),
    ToYuvPairs(0x204, 0x504, kDirect),
    ToYuvPairs(0x305, 0x501, kDirect),
    // YUV to YUV: samples only move; chroma is thinned out or repeated.
    Relay(0x802, 0x601, 3),
    Relay(0x802, 0x503, 5, false),
    Relay(0x801, 0x601, 6),
    Relay(0x601, 0x802, 12),
    Relay(0x601, 0x501, 13),
    Relay(0x503, 0x802, 47, false),
    RelayRows(0x603, 0x601, 26),
    RelayRows(0x603, 0x802, 27),
    RelayRows(0x603, 0x801, 28),
    RelayRows(0x603, 0x501, 29),
    RelayRows(0x603, 0x803, 30),
    Relay(0x602, 0x601, 31),
    Relay(0x602, 0x802, 32),
    Relay(0x602, 0x801, 33),
    Relay(0x602, 0x501, 34),
    Relay(0x602, 0x803, 35),
    Relay(0x604, 0x601, 36),
    Relay(0x604, 0x802, 37),
    Relay(0x604, 0x801, 38),
    Relay(0x604, 0x501, 39),
    RelayRows(0x604, 0x803, 40),
    Relay(0x401, 0x802, kDirect),
    Relay(0x802, 0x401, kDirect),
    Relay(0x801, 0x501, kDirect),
    RelayRows(0x802, 0x501, kDirect),
    Relay(0x501, 0x601, kDirect),
    RelayRows(0x501, 0x801, kDirect),
    RelayRows(0x501, 0x802, kDirect),
    Relay(0x801, 0x802, kDirect),
    RelayRows(0x605, 0x802, kDirect),
    Relay(0x802, 0x602, kDirect),
    Relay(0x802, 0x603, kDirect),
    Relay(0x802, 0x604, kDirect),
    Quarter(0x802, 0x805),
    Quarter(0x805, 0x802),
    // Packed RGB to packed RGB.
    Repack(0x201, 0x101, 2),
    Repack(0x204, 0x101, 2),
    Repack(0x201, 0x105, 2),
    Repack(0x204, 0x105, 2),
    Repack(0x204, 0x201, 1),
    Repack(0x201, 0x304, 1),
    Repack(0x204, 0x304, 1),
    Repack(0x305, 0x201, 1),
};

constexpr int Count(bool slots) {
  int count = 0;
  for (const Pair& pair : kPairs) count += slots ? pair.slot >= 0 : pair.direct;
  return count;
}
static_assert(Count(true) == 48 && Count(false) == 91);

}  // namespace

const Pair* FindPair(uint32_t from, uint32_t to) {
  for (const Pair& pair : kPairs)
    if (pair.from == from && pair.to == to) return &pair;
  return nullptr;
}

}  // namespace imgconv
