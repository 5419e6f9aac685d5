// The one running sum under all box means: exact sums of a window around every pixel, row after row. Each mean adds its
// own rule for turning sums into values.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "kit/rows.h"

namespace kit {

// A window reaches `before` pixels left of (and above) its pixel and `after` right of (and below) it.
struct BoxWindow {
  int64_t before, after;
  int64_t side() const { return before + after + 1; }
};

enum class BoxEdge { kRepeat, kClip };  // outside the picture: the nearest pixel again, or nothing

// What is summed: the samples of a plane, or the products of two planes. Strides in elements.
template <typename Sample>
struct BoxSamples {
  const Sample* data;
  int64_t stride;

  template <typename Column>
  void Add(int64_t y, int64_t width, Column* columns) const {
    const Sample* row = data + y * stride;
    for (int64_t x = 0; x < width; ++x) columns[x] = static_cast<Column>(columns[x] + static_cast<Column>(row[x]));
  }
  template <typename Column>
  void Exchange(int64_t in, int64_t out, int64_t width, Column* columns) const {
    const Sample *row_in = data + in * stride, *row_out = data + out * stride;
    if constexpr (std::is_same_v<Sample, uint8_t> && std::is_same_v<Column, uint16_t>)
      return MoveColumns(row_in, row_out, width, columns);
    for (int64_t x = 0; x < width; ++x)
      columns[x] = static_cast<Column>(columns[x] + static_cast<Column>(row_in[x]) - static_cast<Column>(row_out[x]));
  }
};

struct BoxProducts {
  const uint8_t *a, *b;
  int64_t stride_a, stride_b;

  void Add(int64_t y, int64_t width, uint32_t* columns) const {
    const uint8_t *row_a = a + y * stride_a, *row_b = b + y * stride_b;
    for (int64_t x = 0; x < width; ++x) columns[x] += static_cast<uint32_t>(row_a[x] * row_b[x]);
  }
  void Exchange(int64_t in, int64_t out, int64_t width, uint32_t* columns) const {
    const uint8_t *in_a = a + in * stride_a, *in_b = b + in * stride_b;
    const uint8_t *out_a = a + out * stride_a, *out_b = b + out * stride_b;
    for (int64_t x = 0; x < width; ++x)
      columns[x] += static_cast<uint32_t>(in_a[x] * in_b[x]) - static_cast<uint32_t>(out_a[x] * out_b[x]);
  }
};

// Window sums of one row at a time, modulo 2^32. Columns of 16 bits do for 8-bit samples and sides up to 257.
template <typename Source, typename Column = uint32_t>
class BoxSums {
 public:
  static int64_t WorkBytes(int64_t width, const BoxWindow& window) {
    return (4 * width + static_cast<int64_t>(sizeof(Column)) * (width + window.side()) + 63) / 64 * 64;
  }

  // `work` has WorkBytes bytes, aligned to 4, and stays with the object.
  BoxSums(const Source& source, int64_t width, int64_t height, const BoxWindow& window, BoxEdge edge, uint8_t* work)
      : source_(source),
        width_(width),
        height_(height),
        window_(window),
        edge_(edge),
        sums_(reinterpret_cast<uint32_t*>(work)),
        columns_(reinterpret_cast<Column*>(work + 4 * width)) {}

  // The sums of row y. Going down one row at a time is what costs little.
  const uint32_t* Row(int64_t y) {
    SumWindows(Columns(y), window_.side(), width_, sums_);
    return sums_;
  }

  // Sums down the columns only: the first window's are at 0 to side - 1.
  const Column* Columns(int64_t y) {
    Column* inner = columns_ + window_.before;
    if (y != next_) {
      std::fill_n(columns_, width_ + window_.side(), Column{0});
      for (int64_t i = y - window_.before; i <= y + window_.after; ++i)
        if (IsThere(i)) source_.Add(Inside(i), width_, inner);
    } else {
      const int64_t in = y + window_.after, out = y - window_.before - 1;
      if (IsThere(in) && IsThere(out)) {
        if (Inside(in) != Inside(out)) source_.Exchange(Inside(in), Inside(out), width_, inner);
      } else if (IsThere(in)) {
        source_.Add(in, width_, inner);
      } else if (IsThere(out)) {
        Remove(out, inner);
      }
    }
    next_ = y + 1;
    if (edge_ == BoxEdge::kRepeat) {
      std::fill_n(columns_, window_.before, inner[0]);
      std::fill_n(inner + width_, window_.after, inner[width_ - 1]);
    }
    return columns_;
  }

 private:
  bool IsThere(int64_t y) const { return edge_ == BoxEdge::kRepeat || (y >= 0 && y < height_); }
  int64_t Inside(int64_t y) const { return std::clamp<int64_t>(y, 0, height_ - 1); }
  void Remove(int64_t y, Column* inner) {
    // Modulo arithmetic: what is added to the negated sums is taken from the sums.
    for (int64_t x = 0; x < width_; ++x) inner[x] = static_cast<Column>(-inner[x]);
    source_.Add(y, width_, inner);
    for (int64_t x = 0; x < width_; ++x) inner[x] = static_cast<Column>(-inner[x]);
  }

  Source source_;
  int64_t width_, height_;
  BoxWindow window_;
  BoxEdge edge_;
  uint32_t* sums_;
  Column* columns_;
  int64_t next_ = INT64_MIN;
};

}  // namespace kit
