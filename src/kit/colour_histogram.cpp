#include "kit/colour_histogram.h"

#include <bit>

kit::ColourHistogram::ColourHistogram(TMemHandle memory, int32_t levels0, int32_t levels1, int32_t levels2)
    : row_(levels2), plane_(int64_t{levels1} * levels2), size_(levels0 * plane_), shift_(0) {
  const int32_t levels[3] = {levels0, levels1, levels2};
  const int64_t stride[3] = {plane_, row_, 1};
  for (int channel = 0; channel < 3; ++channel) {
    const int32_t width = 256 / levels[channel];
    level_shift_[channel] = std::countr_zero(static_cast<uint32_t>(width));
    shift_ += level_shift_[channel];
    // Levels have their centres at width / 2, 3 * width / 2 ...; beyond the outer ones a part of the vote is lost.
    for (int32_t c = 0; c < 256; ++c) {
      const int32_t above = (c + width / 2) / width;  // the level above, -1 of it the one below
      const auto to_centre = static_cast<uint8_t>(above * width + width / 2 - c);
      const auto rest = static_cast<uint8_t>(width - to_centre);
      if (above == 0) {
        shares_[channel][c] = {0, rest, 0};
      } else {
        shares_[channel][c] = {static_cast<int16_t>((above - 1) * stride[channel]), to_centre,
                               above < levels[channel] ? rest : uint8_t{0}};
      }
    }
  }
  // Votes beyond the last levels add 0 to spare bins.
  bins_ = MemBlock<int64_t>::Zeroed(memory, size_ + plane_ + row_ + 1);
}
