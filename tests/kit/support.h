// What the kit's tests share: random planes and pictures whose surroundings are watched.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <vector>

#include "imgconv/targets.h"
#include "kit/image.h"
#include "kit/layout.h"

// A test that runs with each kind of vectors this processor has.
#define VECTOR_TEST(suite, name)                          \
  static void suite##name();                              \
  TEST(suite, name) { test::ForEachTarget(suite##name); } \
  static void suite##name()

namespace kit_test {

inline std::mt19937& Random() {
  static std::mt19937 random(20260817);
  return random;
}
inline int64_t Pick(int64_t low, int64_t high) { return std::uniform_int_distribution<int64_t>(low, high)(Random()); }

// Sides worth trying: tiny, odd, around vector lengths.
inline int64_t PickSide(int64_t most = 90) { return Pick(0, 3) == 0 ? Pick(1, 5) : Pick(1, most); }

// 8-bit samples with a pitch above the width. Bytes between and around the rows must stay.
class Bytes {
 public:
  Bytes(int64_t width, int64_t height, int64_t pitch = 0)
      : width_(width),
        height_(height),
        pitch_(pitch > 0 ? pitch : width + Pick(0, 9)),
        store_(static_cast<size_t>(pitch_ * height + 2 * kGuard)) {
    for (uint8_t& byte : store_) byte = static_cast<uint8_t>(Pick(0, 255));
    before_ = store_;
  }
  uint8_t* data() { return store_.data() + kGuard; }
  const uint8_t* data() const { return store_.data() + kGuard; }
  int64_t width() const { return width_; }
  int64_t height() const { return height_; }
  int64_t pitch() const { return pitch_; }
  uint8_t& At(int64_t x, int64_t y) { return data()[y * pitch_ + x]; }
  uint8_t At(int64_t x, int64_t y) const { return data()[y * pitch_ + x]; }
  uint8_t Clamped(int64_t x, int64_t y) const {
    return At(std::clamp<int64_t>(x, 0, width_ - 1), std::clamp<int64_t>(y, 0, height_ - 1));
  }
  template <typename Value>
  Bytes& Fill(Value value) {
    for (int64_t y = 0; y < height_; ++y)
      for (int64_t x = 0; x < width_; ++x) At(x, y) = static_cast<uint8_t>(value(x, y));
    return *this;
  }
  BK_Plane Plane() {
    return {data(), pitch_, width_, height_, {0, 0, static_cast<int32_t>(width_), static_cast<int32_t>(height_)}};
  }
  BK_Buffer Buffer() {
    return {data(), kit::kU8, static_cast<int32_t>(width_), static_cast<int32_t>(height_),
            static_cast<int32_t>(pitch_)};
  }
  BK_Image Grey() {
    const BK_Plane plane = Plane();
    BK_Image image = {};
    BK_PlaneAsGrayImage(&plane, &image);
    return image;
  }

  // Same pixels as `expected`, and nothing else touched.
  void Expect(const Bytes& expected, const char* what) const {
    for (int64_t y = 0; y < height_; ++y)
      for (int64_t x = 0; x < width_; ++x)
        if (At(x, y) != expected.At(x, y)) {
          FAIL() << what << ": " << int{At(x, y)} << " instead of " << int{expected.At(x, y)} << " at " << x << ", "
                 << y << " of " << width_ << " x " << height_;
        }
    ExpectSurroundings(what);
  }
  void ExpectSurroundings(const char* what) const {
    for (size_t i = 0; i < store_.size(); ++i) {
      const int64_t at = static_cast<int64_t>(i) - kGuard;
      const bool pixel = at >= 0 && at < pitch_ * height_ && at % pitch_ < width_;
      if (!pixel && store_[i] != before_[i]) FAIL() << what << ": wrote outside, at byte " << at;
    }
  }

 private:
  static constexpr int64_t kGuard = 64;
  int64_t width_, height_, pitch_;
  std::vector<uint8_t> store_, before_;
};

// A picture in any format; planar ones in plane form, every plane watched.
class Picture {
 public:
  Picture(uint32_t format, int64_t width, int64_t height) {
    const pixels::Layout& layout = *kit::LayoutOf(format);
    image_.width = static_cast<int32_t>(width);
    image_.height = static_cast<int32_t>(height);
    image_.format = format;
    for (int i = 0; i < layout.planes; ++i)
      planes_.emplace_back(pixels::RowBytes(layout, i, width), pixels::Rows(layout, i, height));
    for (int i = 0; i < layout.planes; ++i) {
      image_.plane[i] = planes_[i].data();
      image_.pitch[i] = static_cast<int32_t>(planes_[i].pitch());
    }
    if (layout.planes == 1) {
      image_.buffer = image_.plane[0];
      image_.plane[0] = nullptr;
    }
  }
  Picture(const Picture& other) : image_(other.image_), planes_(other.planes_) { Point(); }
  Picture& operator=(const Picture& other) {
    image_ = other.image_;
    planes_ = other.planes_;
    Point();
    return *this;
  }

  BK_Image* get() { return &image_; }
  BK_Image* operator->() { return &image_; }
  uint32_t Pixel(int64_t x, int64_t y) const { return BK_GetPixel(&image_, x, y); }
  template <typename Value>
  void Fill(Value value) {
    for (int64_t y = 0; y < image_.height; ++y)
      for (int64_t x = 0; x < image_.width; ++x) BK_SetPixel(&image_, x, y, value(x, y));
  }
  void Expect(const Picture& expected, const char* what) const {
    for (size_t i = 0; i < planes_.size(); ++i) planes_[i].Expect(expected.planes_[i], what);
  }

 private:
  void Point() {
    for (size_t i = 0; i < planes_.size(); ++i) image_.plane[i] = planes_[i].data();
    if (planes_.size() == 1) {
      image_.buffer = image_.plane[0];
      image_.plane[0] = nullptr;
    }
  }

  BK_Image image_ = {};
  std::vector<Bytes> planes_;
};

inline constexpr uint32_t kAllFormats[] = {kKitGrey,   kKitYuv,  kKitRgb,        kKitBgr,  kKitRgb565,    kKitYuyv,
                                           kKitUyvy,   kKitYyuv, kKitYvyuTurned, kKitI444, kKitBgrPlanes, kKitI422,
                                           kKitY8U4V4, kKitNv16, kKitI420,       kKitNv12, kKitNv21};

}  // namespace kit_test
