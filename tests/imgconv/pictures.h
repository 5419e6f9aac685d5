// Pictures for the conversion tests, with pixels read and written one by one. Planes stand in buffers of their own with
// gaps behind the rows, so that a comparison of whole buffers also sees what must not be written.
#pragma once

#include <cstdint>
#include <random>
#include <vector>

#include "belvista/belvista.h"
#include "support/same.h"

namespace test {

struct Shape {
  uint32_t code;
  int bytes;        // a pixel in plane 0
  int right, down;  // chroma steps; right 0 and bytes 1: a sample a pixel
  int planes;
  const char* order;  // packed: what each byte is
};

inline const Shape& ShapeOf(uint32_t code) {
  static const Shape shapes[] = {
      {0x101, 2, 1, 1, 1, ""},     {0x105, 2, 1, 1, 1, ""},     {0x201, 3, 1, 1, 1, "BGR"},
      {0x204, 3, 1, 1, 1, "RGB"},  {0x302, 4, 1, 1, 1, "BGRA"}, {0x304, 4, 1, 1, 1, "ARGB"},
      {0x305, 4, 1, 1, 1, "RGBA"}, {0x401, 3, 1, 1, 1, "YUV"},  {0x501, 2, 2, 1, 1, "YUYV"},
      {0x502, 2, 2, 1, 1, "YVYU"}, {0x503, 2, 2, 1, 1, "UYVY"}, {0x504, 2, 2, 1, 1, "VYUY"},
      {0x601, 1, 2, 2, 3, "UV"},   {0x602, 1, 1, 2, 3, "UV"},   {0x603, 1, 2, 1, 3, "UV"},
      {0x604, 1, 1, 1, 3, "UV"},   {0x605, 1, 2, 2, 3, "VU"},   {0x608, 1, 1, 1, 3, "VU"},
      {0x801, 1, 2, 2, 2, "UV"},   {0x802, 1, 2, 2, 2, "VU"},   {0x803, 1, 2, 1, 2, "UV"},
      {0x805, 1, 2, 2, 2, "VU"},
  };
  for (const Shape& shape : shapes)
    if (shape.code == code) return shape;
  return shapes[0];
}

class Picture {
 public:
  // Random bytes. Chroma planes have room for an odd last column and row.
  Picture(uint32_t format, int width, int height, uint32_t seed) : shape_(ShapeOf(format)) {
    std::mt19937 random(seed);
    desc_.format = format;
    desc_.width = width;
    desc_.height = height;
    for (int p = 0; p < shape_.planes; ++p) {
      const int row = p == 0               ? width * shape_.bytes
                      : shape_.planes == 2 ? (width + 1) / 2 * 2
                                           : (width + shape_.right - 1) / shape_.right;
      desc_.pitch[p] = row + 3 + 2 * p;
      const int rows = p == 0 ? height : (height + shape_.down - 1) / shape_.down;
      planes_[p].resize(static_cast<size_t>(desc_.pitch[p]) * rows);
      for (uint8_t& byte : planes_[p]) byte = static_cast<uint8_t>(random());
    }
    Bind();
  }
  Picture(const Picture& other) : shape_(other.shape_), desc_(other.desc_) {
    for (int p = 0; p < 4; ++p) planes_[p] = other.planes_[p];
    Bind();
  }
  Picture& operator=(const Picture&) = delete;

  ImageDesc* desc() { return &desc_; }
  const ImageDesc* desc() const { return &desc_; }
  int width() const { return desc_.width; }
  int height() const { return desc_.height; }
  const Shape& shape() const { return shape_; }
  friend testing::AssertionResult Same(const Picture& one, const Picture& other) {
    for (int p = 0; p < one.shape_.planes; ++p)
      if (auto same = ::Same(one.planes_[p], other.planes_[p]); !same) return same << ", in plane " << p;
    return testing::AssertionSuccess();
  }
  bool IsRgb() const { return desc_.format < 0x401; }

  // One byte: 'R', 'G', 'B', 'A', 'Y', 'U' or 'V' of a pixel.
  uint8_t& At(char what, int x, int y) {
    const std::string order = shape_.order;
    if (shape_.planes == 1 && shape_.bytes == 2) {  // packed 4:2:2
      const size_t byte = what == 'Y' ? order.find('Y') + 2 * (x % 2) : order.find(what);
      return planes_[0][static_cast<size_t>(y) * desc_.pitch[0] + x / 2 * 4 + byte];
    }
    if (shape_.planes == 1)
      return planes_[0][static_cast<size_t>(y) * desc_.pitch[0] + x * shape_.bytes + order.find(what)];
    if (what == 'Y') return planes_[0][static_cast<size_t>(y) * desc_.pitch[0] + x];
    const size_t at = order.find(what), row = static_cast<size_t>(y / shape_.down), column = x / shape_.right;
    if (shape_.planes == 2) return planes_[1][row * desc_.pitch[1] + 2 * column + at];
    return planes_[1 + at][row * desc_.pitch[1 + at] + column];
  }

  // 0x101 and 0x105.
  uint8_t* Word(int x, int y) { return &planes_[0][static_cast<size_t>(y) * desc_.pitch[0] + 2 * x]; }

 private:
  void Bind() {
    for (int p = 0; p < shape_.planes; ++p) desc_.plane[p] = planes_[p].data();
  }
  const Shape& shape_;
  ImageDesc desc_{};
  std::vector<uint8_t> planes_[4];
};

}  // namespace test
