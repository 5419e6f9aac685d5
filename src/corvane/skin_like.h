// What counts as skin among the colours of a face, shared by the samplers. Colours are Y << 16 | U << 8 | V.
#pragma once

#include <cstdint>

namespace corvane {

inline bool IsSkinColour(uint32_t colour) {
  const uint32_t y = colour >> 16, u = colour >> 8 & 255, v = colour & 255;
  return u >= 75 && u <= 140 && v >= 127 && v <= 189 && u <= v && y >= 32;
}

inline int64_t ColourDistance(uint32_t a, uint32_t b) {
  const int64_t y = int64_t{a >> 16} - (b >> 16);
  const int64_t u = int64_t{a >> 8 & 255} - (b >> 8 & 255), v = int64_t{a & 255} - (b & 255);
  return 2 * u * u + (y * y >> 5) + 4 * v * v;
}

// An upright ellipse on whole pixels.
class Ellipse {
 public:
  Ellipse(int64_t x, int64_t y, int64_t radius_x, int64_t radius_y) : x_(x), y_(y) {
    if (radius_x < 1 || radius_y < 1) return;
    weight_x_ = kOne / (radius_x * radius_x);
    weight_y_ = kOne / (radius_y * radius_y);
    empty_ = false;
  }
  bool IsEmpty() const { return empty_; }
  bool Contains(int64_t x, int64_t y) const {
    return weight_y_ * (y - y_) * (y - y_) + weight_x_ * (x - x_) * (x - x_) <= kOne;
  }

 private:
  static constexpr int64_t kOne = int64_t{1} << 30;
  int64_t x_, y_, weight_x_ = 0, weight_y_ = 0;
  bool empty_ = true;
};

}  // namespace corvane
