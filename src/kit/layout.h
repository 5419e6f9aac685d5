// How each pixel format lies in memory: the one table behind allocation, views, copies, single pixels and the slow form
// of every conversion. Other modules number the same layouts differently; the table has a column for each numbering.
#pragma once

#include <bit>
#include <cstdint>

#include "kit/image.h"

namespace kit {

// Where one component of the pixels lies: pixel x of a row is at byte x / period * bytes + offset[x % period].
struct Component {
  uint8_t plane;
  uint8_t period;     // 1, 2 or 8 pixels
  uint8_t bytes;      // of one period
  uint8_t offset[8];  // of each pixel in the period
};

struct Layout {
  uint32_t code;         // BK_PixelFormat; 0: other modules only
  int32_t engine;        // in an EngineImage; -1: none
  uint32_t makeup;       // in makeup, skin mask and portrait retouch; 0: none
  uint32_t caller;       // in an ImageDesc; 0: none
  uint8_t planes;        // 1 to 3
  uint8_t row_bytes[3];  // of each plane, for two pixels
  uint8_t chroma_x;      // chroma samples are 1 << chroma_x pixels wide
  uint8_t chroma_y;      // and 1 << chroma_y rows high
  bool planar;
  bool yuv;  // the first component is luma
  bool blue_first;
  uint8_t components;  // 1, 3, or 0 for 16-bit pixels of 5, 6 and 5 bits
  Component component[3];
};

inline int64_t ByteOf(const Component& component, int64_t x) {
  return (x >> std::countr_zero(component.period)) * component.bytes + component.offset[x & (component.period - 1)];
}

// Null for a code that is not in the table.
const Layout* LayoutOf(uint32_t code);
const Layout* LayoutOfEngineNumber(int32_t number);
const Layout* LayoutOfMakeupCode(uint32_t code);
const Layout* LayoutOfCallerCode(uint32_t code);

// Bytes in a row of a plane that belong to the picture, and the plane's rows.
inline int64_t RowBytes(const Layout& layout, int plane, int64_t width) { return width * layout.row_bytes[plane] / 2; }
inline int64_t Rows(const Layout& layout, int plane, int64_t height) {
  return plane == 0 ? height : height >> layout.chroma_y;
}

// A picture's planes, whatever form its header has: packed and grey pixels are plane 0.
struct Pixels {
  const Layout* layout;  // null: unknown format, or no pixels
  int64_t width, height;
  uint8_t* plane[3];
  int64_t pitch[3];
};
Pixels PixelsOf(const BK_Image& image);
// For pictures of other modules, whose planes all stand in plane[0] to plane[2].
Pixels PixelsOf(const Layout* layout, int64_t width, int64_t height, uint8_t* const plane[], const int32_t pitch[]);

// The pixel as first component << 16 | second << 8 | third; 0 without a layout. 16-bit colours: red first.
uint32_t ReadPixel(const Pixels& pixels, int64_t x, int64_t y);
// Writes chroma that the pixel shares with its neighbours as well.
void WritePixel(const Pixels& pixels, int64_t x, int64_t y, uint32_t value);

// One component of `count` pixels of row y: x, x + step, x + 2 * step ... Chroma is repeated for every pixel. Without
// 16-bit colours, whose components ReadPixel takes apart.
void LoadRow(const Pixels& pixels, int component, int64_t x, int64_t y, int64_t step, int64_t count, uint8_t* out);
// Writes `count` samples of one component from sample x of its row y on; for shared chroma these are chroma's own
// columns and rows.
void StoreRow(const Pixels& pixels, int component, int64_t x, int64_t y, int64_t count, const uint8_t* samples);

}  // namespace kit
