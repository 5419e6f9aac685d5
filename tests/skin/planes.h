// Planes for the tests of the skin features: noise, and pixels by coordinate, with a few spare bytes behind every row.
#pragma once

#include <cstdint>
#include <random>
#include <vector>

#include "kit/image.h"
#include "support/same.h"

class TestPlane {
 public:
  TestPlane(int64_t width, int64_t height, int value = 0, int64_t gap = 3)
      : pixels_(static_cast<size_t>((width + gap) * height), static_cast<uint8_t>(value)),
        plane_{pixels_.data(), width + gap, width, height, {}} {}
  TestPlane(const TestPlane& other) : pixels_(other.pixels_), plane_(other.plane_) { plane_.data = pixels_.data(); }
  TestPlane& operator=(const TestPlane&) = delete;

  static TestPlane Noise(int64_t width, int64_t height, uint32_t seed, int low = 0, int high = 255) {
    TestPlane plane(width, height);
    std::mt19937 random(seed);
    std::uniform_int_distribution<int> value(low, high);
    for (uint8_t& pixel : plane.pixels_) pixel = static_cast<uint8_t>(value(random));
    return plane;
  }

  uint8_t& at(int64_t x, int64_t y) { return plane_.data[y * plane_.pitch + x]; }
  uint8_t at(int64_t x, int64_t y) const { return plane_.data[y * plane_.pitch + x]; }
  int64_t width() const { return plane_.width; }
  int64_t height() const { return plane_.height; }
  BK_Plane* get() { return &plane_; }
  const BK_Plane* get() const { return &plane_; }
  friend testing::AssertionResult Same(const TestPlane& one, const TestPlane& other) {
    return ::Same(one.pixels_, other.pixels_);
  }

 private:
  std::vector<uint8_t> pixels_;
  BK_Plane plane_;
};
