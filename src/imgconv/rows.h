// Row functions: they know pixels, and nothing of pitches, planes or threads. Each is compiled for every vector target
// and picked at run time.
#pragma once

#include <cstdint>

#include "pixels/formats.h"

namespace imgconv {

using pixels::BytesOf;
using pixels::Family;
using pixels::Layout;
using pixels::Order;
using pixels::OrderBytes;

// How YUV becomes RGB. Each form is full-range BT.601; they differ in rounding, and sister formats differ in the form.
enum class ToRgbForm : uint8_t {
  kJoint,   // the sum of a component is rounded once
  kTerm,    // every product is cut down by itself
  kSingle,  // single precision, truncated
};

// How RGB becomes YUV.
enum class ToYuvForm : uint8_t {
  kFixed,      // luma (19 R + 38 G + 7 B) / 64; chroma 9/16 (B - Y) and 91/128 (R - Y)
  kFixedRgba,  // the same with 23/32 (R - Y)
  kFixedBgra,  // the same with 1/2 (B - Y) and 7/8 (R - Y)
  kFloat,      // single precision, the row's end in double precision
};

struct YuvRow {
  const uint8_t *y, *u, *v;  // chroma has a sample a pixel pair
};

// An odd last pixel has a chroma sample of its own.
struct ToRgbRows {
  void (*convert)(const YuvRow& row, uint8_t* rgb, int64_t pixels, uint8_t alpha);
  // out = source + after - before in every colour, held to 0..255; 16-bit colours are widened for it. Alpha is the
  // source's. `out` may be `source`.
  void (*add_change)(const YuvRow& before, const YuvRow& after, const uint8_t* source, uint8_t* out, int64_t pixels);
};
// Null functions for a combination that no pair of formats uses.
ToRgbRows FindToRgbRows(ToRgbForm form, Order order);

// Chroma comes from the left pixel of each pair, also of a last single one; u and v may be null. `single`: so many
// pixels from the left are computed in single precision (kFloat only).
using ToYuvRow = void (*)(const uint8_t* rgb, uint8_t* y, uint8_t* u, uint8_t* v, int64_t pixels, int64_t single);
ToYuvRow FindToYuvRow(ToYuvForm form, Order order);

// Moves pixels from one order to another.
using RepackRow = void (*)(const uint8_t* from, uint8_t* to, int64_t pixels, uint8_t alpha);
RepackRow FindRepackRow(Order from, Order to);

// Byte pairs to two rows and back.
void SplitPairs(const uint8_t* pairs, uint8_t* first, uint8_t* second, int64_t count);
void JoinPairs(const uint8_t* first, const uint8_t* second, uint8_t* pairs, int64_t count);

// A copy that leaves the caches to others, for large results that nobody reads at once. hwy::FlushStream() ends it.
void CopyPastCache(const uint8_t* from, uint8_t* to, int64_t count);

// Bit i tells whether bytes i * kBlock to i * kBlock + kBlock - 1 differ. At most kMostBlocks blocks.
inline constexpr int32_t kBlock = 64, kMostBlocks = 64;
uint64_t ChangedBlocks(const uint8_t* before, const uint8_t* after, int64_t count);

// out = source + after - before, held to 0..255. `out` may be `source`.
void AddChange(const uint8_t* source, const uint8_t* before, const uint8_t* after, uint8_t* out, int64_t count);

}  // namespace imgconv
