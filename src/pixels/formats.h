// How each pixel format lies in memory, and what each module calls it: the one table of formats. Sizes, views, copies,
// single pixels and conversions all read it. A new format is a row in formats.cpp.
#pragma once

#include <bit>
#include <cstdint>

#include "pixels/codes.h"

namespace pixels {

// Where one component of the pixels lies: pixel x of a row is at byte x / period * bytes + offset[x % period].
struct Component {
  uint8_t plane;
  uint8_t period;     // 1, 2, 4 or 8 pixels
  uint8_t bytes;      // of one period
  uint8_t offset[8];  // of each pixel in the period
};

inline int64_t ByteOf(const Component& component, int64_t x) {
  return (x >> std::countr_zero(component.period)) * component.bytes + component.offset[x & (component.period - 1)];
}

enum class Family : uint8_t {
  kPlain,       // grey, or bytes that are only copied
  kRgb,         // one plane
  kPacked444,   // one plane, bytes Y, U, V
  kPacked422,   // one plane, four bytes a pixel pair
  kPlanar,      // three planes
  kSemiPlanar,  // Y and one plane of chroma pairs
};

// Orders of packed RGB. The two 16-bit words are named by their upper five bits.
enum class Order : uint8_t { kBgr, kRgb, kBgra, kArgb, kRgba, kBlueHigh, kRedHigh };

// Bytes of a pixel, and where its colours stand; the 16-bit words are handled apart.
struct OrderBytes {
  int size, r, g, b, a;  // a: -1 without alpha
};

constexpr OrderBytes BytesOf(Order order) {
  switch (order) {
    case Order::kBgr:
      return {3, 2, 1, 0, -1};
    case Order::kRgb:
      return {3, 0, 1, 2, -1};
    case Order::kBgra:
      return {4, 2, 1, 0, 3};
    case Order::kArgb:
      return {4, 1, 2, 3, 0};
    case Order::kRgba:
      return {4, 0, 1, 2, 3};
    case Order::kBlueHigh:
    case Order::kRedHigh:
      break;
  }
  return {2, 0, 0, 0, -1};
}

// What a format is called. 0, or -1 for `engine`: the module doesn't know it.
struct Numbers {
  uint32_t caller;     // in an ImageDesc
  int32_t conversion;  // what Belvista_MapFormat makes of that
  int32_t engine;      // in an EngineImage
  uint32_t kit;        // in a BK_Image
  uint32_t makeup;     // in an ImageDesc that goes to the makeup engine
  uint32_t mk_image;   // in an MkImage, which the makeup engine makes of that
  int32_t skin_mask;   // in a SkinMaskImage
};

struct Shape {
  Family family;
  Order order;           // of packed RGB
  uint8_t planes;        // 1 to 4; 0: known by number only
  uint8_t row_bytes[4];  // of each plane, for two pixels
  uint8_t chroma_x;      // chroma samples are 1 << chroma_x pixels wide
  uint8_t chroma_y;      // and 1 << chroma_y rows high
  bool planar;
  bool yuv;  // the first component is luma
  bool blue_first;
  uint8_t components;  // 1, 3, or 0: 16-bit pixels of 5, 6 and 5 bits, and pictures without single pixels
  Component component[3];
};

struct Layout : Numbers, Shape {
  int PixelBytes() const { return row_bytes[0] / 2; }  // in plane 0
  bool VFirst() const {                                // in planes and in pairs
    const Component &u = component[1], &v = component[2];
    return u.plane != v.plane ? u.plane > v.plane : u.offset[0] > v.offset[0];
  }
  bool ChromaFirst() const { return component[0].offset[0] == 1; }  // packed 4:2:2
};

// Null for a number that is not in the table.
const Layout* LayoutOfCaller(uint32_t code);
const Layout* LayoutOfConversion(int32_t number);
const Layout* LayoutOfEngine(int32_t number);
const Layout* LayoutOfKit(uint32_t code);
const Layout* LayoutOfMakeup(uint32_t number);
const Layout* LayoutOfMkImage(uint32_t code);
const Layout* LayoutOfSkinMask(int32_t number);

// Bytes in a row of a plane that belong to the picture, and the plane's rows. An odd last column has no chroma pair.
inline int64_t RowBytes(const Layout& layout, int plane, int64_t width) {
  const bool pairs = layout.family == Family::kSemiPlanar && plane > 0;
  return (pairs ? width & ~int64_t{1} : width) * layout.row_bytes[plane] / 2;
}
inline int64_t Rows(const Layout& layout, int plane, int64_t height) {
  return plane == 0 ? height : height >> layout.chroma_y;
}

}  // namespace pixels
