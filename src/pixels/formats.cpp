/*
 * Builds, at compile time, one table that joins a pixel format's numbers in the different modules
 * to a description of its bytes, and searches it by one number at a time. Small constexpr helpers
 * assemble a Shape from Components, and each row pairs a Shape with its Numbers. A lookup returns
 * a pointer to the whole row, so one module's number becomes another's by searching one column and
 * reading a second. The table is constant: lookups need no set-up, and their pointers stay valid
 * while the program runs.
 */
#include "pixels/formats.h"

namespace pixels {
namespace {

// With a period of 1, ByteOf comes down to x * bytes + offset. Green of packed BGR is Full(0, 3,
// 1), so pixel 4 has it at byte 4 * 3 + 1 = 13.
constexpr Component Full(uint8_t plane, uint8_t bytes = 1, uint8_t offset = 0) { return {plane, 1, bytes, {offset}}; }
constexpr Component Pair(uint8_t plane, uint8_t bytes, uint8_t even, uint8_t odd) {
  return {plane, 2, bytes, {even, odd}};
}
// Chroma that 1 << right columns share.
constexpr Component Shared(uint8_t right, uint8_t plane, uint8_t bytes = 1, uint8_t offset = 0) {
  // Four offsets are filled in, enough for a period of 4, so `right` may be 0, 1 or 2; at 3 the
  // later pixels of a period would get offset 0. With `right` 1 and one byte, pixels 6 and 7 both
  // land on byte 3.
  return {plane, static_cast<uint8_t>(1 << right), bytes, {offset, offset, offset, offset}};
}

// Marked yuv because its single component is luma, so code that goes on to chroma must look at
// `components` first.
constexpr Shape kGrey = {Family::kPlain, {}, 1, {2}, 0, 0, true, true, false, 1, {Full(0)}};
constexpr Shape kGrey16 = {Family::kPlain, {}, 1, {4}, 0, 0, true, true, false, 1, {Full(0, 2)}};
// Two bytes a pixel but no components: enough to size and copy a row, not to pick out a pixel.
constexpr Shape kWords = {Family::kPlain, {}, 1, {4}, 0, 0, false, false, false, 0, {}};
// With all of row_bytes 0, RowBytes gives 0 for every width, so `planes` has to be tested before a
// size is relied on.
constexpr Shape kNumberOnly = {};
// Bytes that have no name of their own.
constexpr Shape kTriples = {
    Family::kPlain, {}, 1, {6}, 0, 0, false, false, false, 3, {Full(0, 3), Full(0, 3, 1), Full(0, 3, 2)}};
// Ten pixels take 30 bytes in plane 0 and 10 in plane 1.
constexpr Shape kColourAndAlpha = {Family::kPlain, {}, 2, {6, 2}, 0, 0, true, false, false, 0, {}};

constexpr Shape Rgb(Order order) {
  const OrderBytes at = BytesOf(order);
  // `first` is 1 only where alpha leads, as in kArgb, whose colours start at byte 1.
  const auto size = static_cast<uint8_t>(at.size), first = static_cast<uint8_t>(at.a == 0);
  // BytesOf gives 0 for both b and r of a 16-bit word, so comparing them tells nothing there and
  // the order itself decides.
  const bool word = at.size == 2, blue_first = order == Order::kBlueHigh || (!word && at.b < at.r);
  Shape shape = {Family::kRgb, order, 1, {static_cast<uint8_t>(2 * size)}, 0, 0, false, false, blue_first, 0, {}};
  shape.component[0] = Full(0, size);
  // `components` stays 0 because the colours of a word share bytes, and no byte offset can name
  // one of them.
  if (word) return shape;
  shape.components = 3;
  // Components follow memory order, not R, G, B: component[0] is blue for kBgr and red for kArgb,
  // and blue_first tells which. Alpha gets no component.
  for (uint8_t i = 0; i < 3; ++i) shape.component[i] = Full(0, size, static_cast<uint8_t>(first + i));
  return shape;
}

constexpr Shape kYuvTriples = {
    Family::kPacked444, {}, 1, {6}, 0, 0, false, true, false, 3, {Full(0, 3), Full(0, 3, 1), Full(0, 3, 2)}};

// Which of a pixel pair's four bytes is what.
constexpr Shape Quads(uint8_t y0, uint8_t y1, uint8_t u, uint8_t v) {
  // For YUYV, Quads(0, 2, 1, 3), pixel 3 lies in the second group of four: luma at 4 + 2 = 6, U at
  // 4 + 1 = 5, V at 4 + 3 = 7.
  return {Family::kPacked422,
          {},
          1,
          {4},
          1,
          0,
          false,
          true,
          false,
          3,
          {Pair(0, 4, y0, y1), Shared(1, 0, 4, u), Shared(1, 0, 4, v)}};
}

// Pixel 13 is number 5 of the second group: Y at 16 + 5 = 21, U at 16 + 10 = 26, V at 16 + 14 =
// 30. A row holds whole groups only if its width is a multiple of 8.
constexpr Shape kGroupsOf8 = {Family::kPlain,
                              {},
                              1,
                              {4},
                              1,
                              0,
                              false,
                              true,
                              false,
                              3,
                              {{0, 8, 16, {0, 1, 2, 3, 4, 5, 6, 7}},
                               {0, 8, 16, {8, 8, 9, 9, 10, 10, 11, 11}},
                               {0, 8, 16, {12, 12, 13, 13, 14, 14, 15, 15}}}};

// Chroma samples 1 << right pixels wide and 1 << down rows high.
constexpr Shape Planes(uint8_t right, uint8_t down, uint8_t u = 1, uint8_t v = 2) {
  // Chroma bytes for two pixels: 2 at full width, 1 at half width. `right` can't exceed 1 here,
  // since 2 >> 2 would make the chroma rows empty.
  const auto bytes = static_cast<uint8_t>(2 >> right);
  return {Family::kPlanar,
          {},
          3,
          {2, bytes, bytes},
          right,
          down,
          true,
          true,
          false,
          3,
          {Full(0), Shared(right, u), Shared(right, v)}};
}
// `u` and `v` are byte offsets within a pair, not planes as in Planes. Pairs(1, 1, 1, 0) is NV21:
// pixel 5 uses pair 2, with V at byte 4 and U at byte 5, and VFirst compares these offsets.
constexpr Shape Pairs(uint8_t right, uint8_t down, uint8_t u, uint8_t v) {
  return {Family::kSemiPlanar,
          {},
          2,
          {2, 2},
          right,
          down,
          true,
          true,
          false,
          3,
          {Full(0), Shared(right, 1, 2, u), Shared(right, 1, 2, v)}};
}
// Shares its family with the Y, U, V planes; only `yuv` being false keeps plane 0 from being taken
// for luma.
constexpr Shape kBgrPlanes = {
    Family::kPlanar, {}, 3, {2, 2, 2}, 0, 0, true, false, true, 3, {Full(0), Full(1), Full(2)}};
constexpr Shape Layers(uint8_t count) {
  // row_bytes is filled for four planes whatever the count, so `planes` must bound any loop over
  // them.
  return {Family::kPlain, {}, count, {2, 2, 2, 2}, 0, 0, true, false, false, 0, {}};
}

// The first row with a number is the one that it means. What is looked for most stands first.
// clang-format off
constexpr Layout kLayouts[] = {
  // caller, conversion, engine, kit, makeup, MkImage, skin mask
  {{BELVISTA_NV21,       1,  4, kKitNv21,         803, MK_FMT_NV21,    kSkinMaskNv21},   Pairs(1, 1, 1, 0)},
  {{BELVISTA_NV12,       2,  3, kKitNv12,         547, MK_FMT_NV12,    kSkinMaskNv12},   Pairs(1, 1, 0, 1)},
  {{BELVISTA_BGR888,   130, 14, kKitBgr,           51, MK_FMT_PACKED7, kSkinMaskBgr},    Rgb(Order::kBgr)},
  {{kFormatYuvPacked,    0, 12, kKitYuv,         2083, MK_FMT_YUV24,   kSkinMaskYuv444}, kYuvTriples},
  {{BELVISTA_GREY,     134,  0, kKitGrey,          17, MK_FMT_GREY,    0},               kGrey},
  {{BELVISTA_I420,       3,  5, kKitI420,        1059, MK_FMT_I420,    kSkinMaskI420},   Planes(1, 1)},
  {{BELVISTA_YUYV,       5,  2, kKitYuyv,          35, MK_FMT_YUYV,    kSkinMaskYuyv},   Quads(0, 2, 1, 3)},
  {{kFormatUyvy,         0,  8, kKitUyvy,        1827, MK_FMT_UYVY,    0},               Quads(1, 3, 0, 2)},
  {{0,                   0,  7, kKitYyuv,        1571, MK_FMT_YYUV,    0},               Quads(0, 1, 2, 3)},
  {{kFormatYvyuTurned,   0,  1, kKitYvyuTurned,  291, MK_FMT_YVYU_R,  0},               Quads(2, 0, 3, 1)},
  // The makeup engine has no code for these bytes and takes them as the turned ones, each pair's luma exchanged.
  {{kFormatYvyu,         0, -1, 0,                     0, MK_FMT_YVYU_R,  0},               Quads(0, 2, 3, 1)},
  {{kFormatVyuy,         0, -1, 0,                     0, 0,              0},               Quads(1, 3, 2, 0)},
  {{kFormatY8U4V4,       0, 13, kKitY8U4V4,      2339, MK_FMT_Y8U4V4,  0},               kGroupsOf8},
  {{BELVISTA_I422,       6,  6, kKitI422,        1315, MK_FMT_I422,    kSkinMaskI422},   Planes(1, 0)},
  {{kFormatNv16,         0,  9, kKitNv16,        2595, MK_FMT_NV16,    kSkinMaskNv16},   Pairs(1, 0, 0, 1)},
  {{BELVISTA_I444,       8, 10, kKitI444,        2851, MK_FMT_I444,    0},               Planes(0, 0)},
  {{BELVISTA_I440,       7, -1, 0,                     0, 0,              0},               Planes(0, 1)},
  {{BELVISTA_YV12,       4, -1, 0,                     0, 0,              0},               Planes(1, 1, 2, 1)},
  {{kFormatYvu444,       0, -1, 0,                     0, 0,              0},               Planes(0, 0, 2, 1)},
  {{BELVISTA_QUARTER_CHROMA, 9, -1, 0,                 0, 0,              0},               Pairs(2, 2, 1, 0)},
  {{BELVISTA_RGB888,   131, 15, kKitRgb,          307, MK_FMT_PACKED6, 0},               Rgb(Order::kRgb)},
  {{BELVISTA_BGRA8888, 128, -1, 0,                     0, 0,              0},               Rgb(Order::kBgra)},
  {{BELVISTA_ARGB8888, 129, -1, 0,                     0, 0,              0},               Rgb(Order::kArgb)},
  {{BELVISTA_RGBA8888, 148, -1, 0,                     0, 0,              0},               Rgb(Order::kRgba)},
  {{BELVISTA_BGR565,   132, -1, 0,                     0, 0,              0},               Rgb(Order::kBlueHigh)},
  {{BELVISTA_RGB565,   133, -1, kKitRgb565,       563, MK_FMT_RGB16,   0},               Rgb(Order::kRedHigh)},
  // In the kit and the makeup engine alone.
  {{0, 0, -1, kKitBgrPlanes, 0, 0x10400013,              0}, kBgrPlanes},
  {{0, 0, -1, 0,                 0, 0x400013,                0}, kTriples},
  {{0, 0, -1, 0,                 0, 0x800013,                0}, kTriples},
  {{0, 0, -1, 0,                18, MK_FMT_PLANES2,          0}, Layers(2)},
  {{0, 0, -1, 0,                19, MK_FMT_PLANES3,          0}, Layers(3)},
  {{0, 0, -1, 0,                20, MK_FMT_PLANES4,          0}, Layers(4)},
  {{0, 0, -1, 0,                52, MK_FMT_PACKED7_ALPHA,    0}, kColourAndAlpha},
  {{0, 0, -1, 0,                53, MK_FMT_PACKED7_ALPHA_5,  0}, kColourAndAlpha},
  // Only copied.
  {{kFormatGrey16, 135, -1, 0, 0, 0, 0}, kGrey16},
  {{0xD09, 144, -1, 0, 0, 0, 0}, kWords},
  {{0xD0A, 145, -1, 0, 0, 0, 0}, kWords},
  {{0xD0B, 146, -1, 0, 0, 0, 0}, kWords},
  {{0xD0C, 147, -1, 0, 0, 0, 0}, kWords},
  {{0xE81, 150, -1, 0, 0, 0, 0}, kWords},
  // Without a rule for buffers.
  {{0xD01, 136, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xD02, 137, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xD03, 138, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xD04, 139, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xD05, 140, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xD06, 141, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xD07, 142, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xD08, 143, -1, 0, 0, 0, 0}, kNumberOnly},
  {{0xE01, 149, -1, 0, 0, 0, 0}, kNumberOnly},
};
// clang-format on

template <typename Number>
const Layout* Find(Number Numbers::*column, Number number, Number none) {
  // Many rows hold `none` in a column. Without this test, caller code 0 would find the kKitYyuv
  // row, the first one without a caller code.
  if (number == none) return nullptr;
  for (const Layout& layout : kLayouts)
    if (layout.*column == number) return &layout;
  return nullptr;
}

}  // namespace

// The typed zero is needed: a plain 0 is an int, and Number could not then be deduced as one type.
const Layout* LayoutOfCaller(uint32_t code) { return Find(&Numbers::caller, code, uint32_t{0}); }
const Layout* LayoutOfConversion(int32_t number) { return Find(&Numbers::conversion, number, 0); }
// 0 is a real number here, that of grey, so -1 marks the rows without one.
const Layout* LayoutOfEngine(int32_t number) { return Find(&Numbers::engine, number, -1); }
const Layout* LayoutOfKit(uint32_t code) { return Find(&Numbers::kit, code, uint32_t{0}); }
const Layout* LayoutOfMakeup(uint32_t number) { return Find(&Numbers::makeup, number, uint32_t{0}); }
// MK_FMT_YVYU_R stands in two rows and gives the turned one, so a kFormatYvyu picture doesn't come
// back as its own row by this route.
const Layout* LayoutOfMkImage(uint32_t code) { return Find(&Numbers::mk_image, code, uint32_t{0}); }
const Layout* LayoutOfSkinMask(int32_t number) { return Find(&Numbers::skin_mask, number, 0); }

}  // namespace pixels
