// How much of each colour there is, in a few levels a channel. Votes spread to the nearest levels, so that a colour
// between two of them counts for both.
#pragma once

#include <array>
#include <cstdint>

#include "platform/memory.h"

namespace kit {

class ColourHistogram {
 public:
  // Levels of each channel: powers of two up to 32.
  ColourHistogram(TMemHandle memory, int32_t levels0, int32_t levels1, int32_t levels2);

  explicit operator bool() const { return static_cast<bool>(bins_); }
  int64_t size() const { return size_; }
  // `weight` is at most 255. Returns the largest value among the bins that took part.
  int64_t Vote(uint8_t c0, uint8_t c1, uint8_t c2, int64_t weight) {
    const Share s0 = shares_[0][c0], s1 = shares_[1][c1], s2 = shares_[2][c2];
    int64_t* const bin = bins_.get() + s0.bin + s1.bin + s2.bin;
    int64_t largest = 0;
    const auto add = [&](int64_t offset, int64_t share) {
      bin[offset] += share >> shift_;
      largest = share != 0 && bin[offset] > largest ? bin[offset] : largest;
    };
    const int64_t lower = s0.lower * weight, upper = s0.upper * weight;
    add(0, lower * (s1.lower * s2.lower));
    add(1, lower * (s1.lower * s2.upper));
    add(row_, lower * (s1.upper * s2.lower));
    add(row_ + 1, lower * (s1.upper * s2.upper));
    add(plane_, upper * (s1.lower * s2.lower));
    add(plane_ + 1, upper * (s1.lower * s2.upper));
    add(plane_ + row_, upper * (s1.upper * s2.lower));
    add(plane_ + row_ + 1, upper * (s1.upper * s2.upper));
    return largest;
  }
  int64_t BinOf(uint8_t c0, uint8_t c1, uint8_t c2) const {
    return (c0 >> level_shift_[0]) * plane_ + (c1 >> level_shift_[1]) * row_ + (c2 >> level_shift_[2]);
  }
  int64_t operator[](int64_t bin) const { return bins_[bin]; }
  int64_t At(uint8_t c0, uint8_t c1, uint8_t c2) const { return bins_[BinOf(c0, c1, c2)]; }

 private:
  // The lower of the two levels that a channel value votes for, as an offset, and the weight of each.
  struct Share {
    int16_t bin;
    uint8_t lower, upper;
  };
  std::array<std::array<Share, 256>, 3> shares_;
  int64_t row_, plane_, size_;
  int32_t shift_, level_shift_[3];
  MemBlock<int64_t> bins_;
};

}  // namespace kit
