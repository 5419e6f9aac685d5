// Resamples a plane row by row, on a work area that the caller lends.
#pragma once

#include <cstdint>
#include <utility>

#include "belvista/belvista.h"
#include "imgconv/resize/rows.h"

namespace imgconv {

struct Plane {
  uint8_t* data;
  int32_t width, height;
  int64_t pitch;
  uint8_t* row(int64_t y) const { return data + y * pitch; }
};

// Columns are kept in 16 bits.
constexpr int32_t kWidestSource = 65536;

inline Plane PlaneOf(const ImageDesc& picture) {
  return {picture.plane[0], picture.width, picture.height, picture.pitch[0]};
}

struct Bilinear {
  using Sample = uint16_t;
  static constexpr bool kMeans = true;
  static constexpr auto across = RSZ_RowBilinear;
  static constexpr auto across_two = TwoRowsBilinear;
  static constexpr auto down = RSZ_BlendRows;
};

struct Nearest {
  using Sample = uint8_t;
  static constexpr bool kMeans = false;
  static constexpr auto across = RSZ_RowNearest;
  static constexpr auto down = RSZ_PickRows;
  static void across_two(const uint8_t* upper, const uint8_t* lower, uint8_t* a, uint8_t* b, int32_t count,
                         const Columns& columns) {
    across(upper, a, count, columns.left, columns.right, columns.fx);
    across(lower, b, count, columns.left, columns.right, columns.fx);
  }
};

// Makes destination rows one after the other. Keeps the two source rows that it resampled last, so that a slight
// reduction resamples about one row for each row it writes.
template <typename Method>
class RowMaker {
 public:
  // `work` holds 10 bytes a destination column.
  RowMaker(void* work, const Plane& source, const Plane& destination, Rounding rounding)
      : source_(source), destination_(destination) {
    auto* entries = static_cast<uint16_t*>(work);
    const int64_t n = destination.width;
    a_ = reinterpret_cast<Sample*>(entries);
    b_ = reinterpret_cast<Sample*>(entries + n);
    columns_ = {entries + 2 * n, entries + 3 * n, entries + 4 * n};
    scale_ = static_cast<float>(source.height) / static_cast<float>(destination.height);
    FillColumns(columns_, source.width, destination.width, rounding);
  }

  // Returns the upper of the two source rows.
  int32_t Make(int32_t y) {
    const Taps taps = RowTaps(y, scale_, source_.height);
    if (taps.first != top_ || taps.second != bottom_) {
      if (taps.first == bottom_) {
        std::swap(a_, b_);
        Method::across(source_.row(taps.second), b_, destination_.width, columns_.left, columns_.right, columns_.fx);
      } else {
        Method::across_two(source_.row(taps.first), source_.row(taps.second), a_, b_, destination_.width, columns_);
      }
      top_ = taps.first;
      bottom_ = taps.second;
    }
    Method::down(a_, b_, destination_.row(y), destination_.width, taps.weight);
    return taps.first;
  }

  const Columns& columns() const { return columns_; }

 private:
  using Sample = typename Method::Sample;

  Plane source_, destination_;
  Sample *a_, *b_;
  Columns columns_;
  float scale_;
  int32_t top_ = -1, bottom_ = -1;
};

}  // namespace imgconv
