#include "kit/layout.h"

#include <algorithm>

namespace kit {
namespace {

constexpr Component Full(uint8_t plane, uint8_t bytes = 1, uint8_t offset = 0) { return {plane, 1, bytes, {offset}}; }
constexpr Component Pair(uint8_t plane, uint8_t bytes, uint8_t even, uint8_t odd) {
  return {plane, 2, bytes, {even, odd}};
}
constexpr Component Half(uint8_t plane, uint8_t bytes = 1, uint8_t offset = 0) {
  return Pair(plane, bytes, offset, offset);
}

constexpr Component kBytes[3] = {Full(0, 3, 0), Full(0, 3, 1), Full(0, 3, 2)};

// clang-format off
constexpr Layout kLayouts[] = {
  // code              engine makeup      caller planes row bytes   x  y  planar yuv    b first components
  {BK_FMT_NV21,          4, 0x52200013, 0x802, 2, {2, 2, 0}, 1, 1, true,  true,  false, 3, {Full(0), Half(1, 2, 1), Half(1, 2, 0)}},
  {BK_FMT_NV12,          3, 0x51200013, 0x801, 2, {2, 2, 0}, 1, 1, true,  true,  false, 3, {Full(0), Half(1, 2, 0), Half(1, 2, 1)}},
  {BK_FMT_BGR,          14, 0x700013,   0x201, 1, {6, 0, 0}, 0, 0, false, false, true,  3, {kBytes[0], kBytes[1], kBytes[2]}},
  {BK_FMT_YUV,          12, 0x200013,   0x401, 1, {6, 0, 0}, 0, 0, false, true,  false, 3, {kBytes[0], kBytes[1], kBytes[2]}},
  {BK_FMT_GREY,          0, 0x10100011, 0x701, 1, {2, 0, 0}, 0, 0, true,  true,  false, 1, {Full(0)}},
  {BK_FMT_I420,          5, 0x50200013, 0x601, 3, {2, 1, 1}, 1, 1, true,  true,  false, 3, {Full(0), Half(1), Half(2)}},
  {BK_FMT_YUYV,          2, 0x21200013, 0x501, 1, {4, 0, 0}, 1, 0, false, true,  false, 3, {Pair(0, 4, 0, 2), Half(0, 4, 1), Half(0, 4, 3)}},
  {BK_FMT_UYVY,          8, 0x22200013, 0x503, 1, {4, 0, 0}, 1, 0, false, true,  false, 3, {Pair(0, 4, 1, 3), Half(0, 4, 0), Half(0, 4, 2)}},
  {BK_FMT_YYUV,          7, 0x24200013, 0,     1, {4, 0, 0}, 1, 0, false, true,  false, 3, {Pair(0, 4, 0, 1), Half(0, 4, 2), Half(0, 4, 3)}},
  {BK_FMT_YVYU_TURNED,   1, 0x25200013, 0x506, 1, {4, 0, 0}, 1, 0, false, true,  false, 3, {Pair(0, 4, 2, 0), Half(0, 4, 3), Half(0, 4, 1)}},
  {BK_FMT_Y8U4V4,       13, 0x23200013, 0xb03, 1, {4, 0, 0}, 1, 0, false, true,  false, 3,
   {{0, 8, 16, {0, 1, 2, 3, 4, 5, 6, 7}}, {0, 8, 16, {8, 8, 9, 9, 10, 10, 11, 11}}, {0, 8, 16, {12, 12, 13, 13, 14, 14, 15, 15}}}},
  {BK_FMT_I422,          6, 0x30200013, 0x603, 3, {2, 1, 1}, 1, 0, true,  true,  false, 3, {Full(0), Half(1), Half(2)}},
  {BK_FMT_NV16,          9, 0x36200013, 0x803, 2, {2, 2, 0}, 1, 0, true,  true,  false, 3, {Full(0), Half(1, 2, 0), Half(1, 2, 1)}},
  {BK_FMT_I444,         10, 0x10200013, 0x604, 3, {2, 2, 2}, 0, 0, true,  true,  false, 3, {Full(0), Full(1), Full(2)}},
  {BK_FMT_BGR_PLANES,   -1, 0x10400013, 0,     3, {2, 2, 2}, 0, 0, true,  false, true,  3, {Full(0), Full(1), Full(2)}},
  {BK_FMT_RGB,          15, 0x600013,   0x204, 1, {6, 0, 0}, 0, 0, false, false, false, 3, {kBytes[0], kBytes[1], kBytes[2]}},
  {BK_FMT_RGB565,       -1, 0,          0x101, 1, {4, 0, 0}, 0, 0, false, false, false, 0, {Full(0, 2)}},
  {0,                   -1, 0x1600013,  0x105, 1, {4, 0, 0}, 0, 0, false, false, false, 0, {Full(0, 2)}},
  {0,                   -1, 0x400013,   0,     1, {6, 0, 0}, 0, 0, false, false, false, 3, {kBytes[0], kBytes[1], kBytes[2]}},
  {0,                   -1, 0x800013,   0,     1, {6, 0, 0}, 0, 0, false, false, false, 3, {kBytes[0], kBytes[1], kBytes[2]}},
};
// clang-format on

// Codes of the makeup engine that pictures of the kit may also have.
constexpr uint32_t kBorrowedCodes[] = {0x200013, 0x600013, 0x10200013};

template <typename Code>
const Layout* Find(Code Layout::*column, Code code, Code none) {
  if (code == none) return nullptr;
  for (const Layout& layout : kLayouts)
    if (layout.*column == code) return &layout;
  return nullptr;
}

// Where chroma is shared, the last odd column and row have none of their own. Negative: there is none at all.
int64_t WithChroma(int64_t position, int64_t side, int shift) {
  return shift == 0 ? position : std::min(position, (side & ~int64_t{1}) - 1);
}

// The row that holds a component; null when the picture is too narrow or low for chroma.
uint8_t* RowOf(const Pixels& pixels, int index, int64_t y) {
  const Layout& layout = *pixels.layout;
  const int plane = layout.component[index].plane;
  if (index > 0) {
    y = WithChroma(y, pixels.height, layout.chroma_y);
    if (y < 0 || WithChroma(0, pixels.width, layout.chroma_x) < 0) return nullptr;
    if (plane > 0) y >>= layout.chroma_y;
  }
  return pixels.plane[plane] + y * pixels.pitch[plane];
}

}  // namespace

const Layout* LayoutOf(uint32_t code) {
  if (const Layout* layout = Find(&Layout::code, code, uint32_t{0}); layout != nullptr) return layout;
  for (const uint32_t borrowed : kBorrowedCodes)
    if (code == borrowed) return LayoutOfMakeupCode(code);
  return nullptr;
}

const Layout* LayoutOfEngineNumber(int32_t number) { return Find(&Layout::engine, number, -1); }
const Layout* LayoutOfMakeupCode(uint32_t code) { return Find(&Layout::makeup, code, uint32_t{0}); }
const Layout* LayoutOfCallerCode(uint32_t code) { return Find(&Layout::caller, code, uint32_t{0}); }

Pixels PixelsOf(const Layout* layout, int64_t width, int64_t height, uint8_t* const plane[], const int32_t pitch[]) {
  Pixels pixels = {layout, width, height, {}, {}};
  for (int i = 0; layout != nullptr && i < layout->planes; ++i) {
    pixels.plane[i] = plane[i];
    pixels.pitch[i] = pitch[i];
    if (plane[i] == nullptr) return {};
  }
  return pixels;
}

Pixels PixelsOf(const BK_Image& image) {
  const Layout* layout = LayoutOf(image.format);
  if (layout == nullptr) return {};
  if (layout->planes == 1) {
    uint8_t* pixels = image.buffer != nullptr ? image.buffer : image.plane[0];
    return PixelsOf(layout, image.width, image.height, &pixels, image.pitch);
  }
  BK_Image planar = image;
  BK_NormalizeImage(&planar);
  return PixelsOf(layout, image.width, image.height, planar.plane, planar.pitch);
}

uint32_t ReadPixel(const Pixels& pixels, int64_t x, int64_t y) {
  if (pixels.layout == nullptr) return 0;
  const int components = pixels.layout->components;
  if (components == 0) {
    const uint8_t* at = pixels.plane[0] + y * pixels.pitch[0] + 2 * x;
    const uint32_t word = at[0] | at[1] << 8;
    return (word >> 11) << 19 | ((word >> 5) & 63) << 10 | (word & 31) << 3;
  }
  uint32_t value = 0;
  for (int i = 0; i < components; ++i) {
    const uint8_t* row = RowOf(pixels, i, y);
    const int64_t column = i > 0 ? WithChroma(x, pixels.width, pixels.layout->chroma_x) : x;
    const uint8_t sample = row != nullptr ? row[ByteOf(pixels.layout->component[i], column)] : 128;
    value |= static_cast<uint32_t>(sample) << (16 - 8 * i);
  }
  return value;
}

void WritePixel(const Pixels& pixels, int64_t x, int64_t y, uint32_t value) {
  if (pixels.layout == nullptr) return;
  const int components = pixels.layout->components;
  if (components == 0) {
    uint8_t* at = pixels.plane[0] + y * pixels.pitch[0] + 2 * x;
    const uint32_t word = (value >> 19 & 31) << 11 | (value >> 10 & 63) << 5 | (value >> 3 & 31);
    at[0] = static_cast<uint8_t>(word);
    at[1] = static_cast<uint8_t>(word >> 8);
  }
  const Layout& layout = *pixels.layout;
  for (int i = 0; i < components; ++i) {
    const bool own_chroma =
        x <= WithChroma(x, pixels.width, layout.chroma_x) && y <= WithChroma(y, pixels.height, layout.chroma_y);
    if (i == 0 || own_chroma)
      RowOf(pixels, i, y)[ByteOf(layout.component[i], x)] = static_cast<uint8_t>(value >> (16 - 8 * i));
  }
}

void LoadRow(const Pixels& pixels, int index, int64_t x, int64_t y, int64_t step, int64_t count, uint8_t* out) {
  const Component& component = pixels.layout->component[index];
  const uint8_t* row = RowOf(pixels, index, y);
  if (row == nullptr) {
    std::fill_n(out, count, 128);
    return;
  }
  if (component.period == 1) {
    const int64_t bytes = component.bytes * step;
    const uint8_t* from = row + ByteOf(component, x);
    if (bytes == 1) {
      std::copy_n(from, count, out);
    } else {
      for (int64_t i = 0; i < count; ++i) out[i] = from[i * bytes];
    }
    return;
  }
  int64_t i = 0;
  const bool shared = index > 0 && pixels.layout->chroma_x == 1;
  const int64_t last = shared ? WithChroma(pixels.width, pixels.width, 1) : INT64_MAX / 2;
  if (component.period == 2 && x % 2 == 0) {
    // Whole pairs, as far as they have chroma of their own.
    const uint8_t* from = row + x / 2 * component.bytes;
    const int64_t even = component.offset[0], odd = component.offset[1], bytes = component.bytes;
    if (step == 1) {
      const int64_t pairs = last < x ? 0 : std::min(count, last + 1 - x) / 2;
      for (; i < pairs; ++i) {
        out[2 * i] = from[i * bytes + even];
        out[2 * i + 1] = from[i * bytes + odd];
      }
      i = 2 * pairs;
    } else if (step % 2 == 0) {
      const int64_t there = last < x ? 0 : std::min(count, (last - x) / step + 1);
      for (; i < there; ++i) out[i] = from[i * (step / 2) * bytes + even];
    }
  }
  for (; i < count; ++i) out[i] = row[ByteOf(component, std::min(x + i * step, last))];
}

void StoreRow(const Pixels& pixels, int index, int64_t x, int64_t y, int64_t count, const uint8_t* samples) {
  const Layout& layout = *pixels.layout;
  const Component& component = layout.component[index];
  const bool shared = index > 0 && layout.chroma_x == 1;
  uint8_t* row = pixels.plane[component.plane] + y * pixels.pitch[component.plane];
  if (component.period == 1 || (component.period == 2 && shared)) {
    const int64_t bytes = component.bytes;
    uint8_t* to = row + x * bytes + component.offset[0];
    if (bytes == 1) {
      std::copy_n(samples, count, to);
    } else {
      for (int64_t i = 0; i < count; ++i) to[i * bytes] = samples[i];
    }
    return;
  }
  for (int64_t i = 0; i < count; ++i) row[ByteOf(component, shared ? 2 * (x + i) : x + i)] = samples[i];
}

}  // namespace kit
