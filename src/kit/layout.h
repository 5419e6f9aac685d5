// How each pixel format lies in memory: the one table behind allocation, views, copies, single pixels and the slow form
// of every conversion. Other modules number the same layouts differently; the table has a column for each numbering.
#pragma once

#include <cstdint>

#include "kit/image.h"

namespace kit {

// Where one component of the pixels lies. In a row, pixel x is at byte x / period * bytes + offset[x % period].
struct Component {
  uint8_t plane;
  uint8_t period;     // 1, 2 or 8 pixels
  uint8_t bytes;      // of one period
  uint8_t offset[8];  // of each pixel in the period
};

enum class Packing : uint8_t { kBytes, kWord565 };

struct Layout {
  uint32_t code;         // BK_PixelFormat
  int32_t engine;        // number in an EngineImage; -1: none
  uint32_t makeup;       // format in makeup, skin mask and portrait retouch; 0: none
  uint32_t caller;       // format in an ImageDesc; 0: none
  uint8_t planes;        // 1 to 3
  uint8_t components;    // 1 or 3
  uint8_t chroma_x;      // chroma samples are 1 << chroma_x pixels wide
  uint8_t chroma_y;      // and 1 << chroma_y rows high
  uint8_t row_bytes[3];  // of each plane, for two pixels
  bool planar;
  Packing packing;
  bool yuv;
  Component component[3];
};

// Null for a code that is not in the table.
const Layout* LayoutOf(uint32_t code);
const Layout* LayoutOfEngineNumber(int32_t number);
const Layout* LayoutOfMakeupCode(uint32_t code);
const Layout* LayoutOfCallerCode(uint32_t code);

// A picture's planes, whatever form its header has: packed and grey pixels are plane 0.
struct Pixels {
  const Layout* layout;  // null: unknown format, or no pixels
  int32_t width, height;
  uint8_t* plane[3];
  int64_t pitch[3];
};
Pixels PixelsOf(const BK_Image& image);

// Bytes in a row of a plane, and its rows.
int64_t RowBytes(const Layout& layout, int plane, int64_t width);
int64_t Rows(const Layout& layout, int plane, int64_t height);

uint32_t ReadPixel(const Pixels& pixels, int64_t x, int64_t y);
void WritePixel(const Pixels& pixels, int64_t x, int64_t y, uint32_t value);

}  // namespace kit
