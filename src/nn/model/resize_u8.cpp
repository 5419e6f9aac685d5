#include "nn/model/resize_u8.h"

#include <algorithm>
#include <utility>

#include "platform/saturate.h"

namespace nn {
namespace {

struct Sample {
  int32_t first;  // of two neighbouring source samples
  int16_t weight[2];
};

int16_t Weight(float part) {
  const float scaled = part * 2048.0f;
  return SaturatingTruncate<int16_t>(scaled >= 0.0f ? scaled + 0.5f : scaled - 0.5f);
}

// Before the first sample's centre the weights reach below 0 and above 2048. A single sample has no neighbour.
Sample SampleAt(int32_t position, int32_t from, int32_t to) {
  if (from == 1) return {0, {2048, 0}};
  const double scale = static_cast<double>(from) / to;
  const float centre = static_cast<float>(scale * (position + 0.5) - 0.5);
  int32_t first = SaturatingTruncate<int32_t>(centre);
  float part = centre - static_cast<float>(first);
  if (first >= from - 1) first = from - 2, part = 1.0f;
  return {first, {Weight(1.0f - part), Weight(part)}};
}

void Across(const uint8_t* row, int32_t channels, int32_t step, const Sample* columns, int32_t width, int32_t* to) {
  for (int32_t x = 0; x < width; ++x) {
    const Sample& s = columns[x];
    const uint8_t* pixel = row + int64_t{s.first} * channels;
    for (int32_t k = 0; k < channels; ++k) *to++ = (pixel[k] * s.weight[0] + pixel[k + step] * s.weight[1]) >> 4;
  }
}

}  // namespace

int64_t ResizeWorkBytes(int32_t channels, int32_t toWidth) {
  return toWidth * (int64_t{sizeof(Sample)} + 2 * int64_t{sizeof(int32_t)} * channels);
}

void ResizeBytes(const uint8_t* from, int32_t channels, int32_t width, int32_t height, uint8_t* to, int32_t toWidth,
                 int32_t toHeight, void* work) {
  Sample* columns = static_cast<Sample*>(work);
  for (int32_t x = 0; x < toWidth; ++x) columns[x] = SampleAt(x, width, toWidth);
  const int64_t values = int64_t{toWidth} * channels;
  int32_t* upper = reinterpret_cast<int32_t*>(columns + toWidth);
  int32_t* lower = upper + values;
  const int32_t right = width > 1 ? channels : 0;
  const auto across = [&](int32_t row, int32_t* line) {
    Across(from + int64_t{std::min(row, height - 1)} * width * channels, channels, right, columns, toWidth, line);
  };
  int32_t held = -2;  // the source row in `upper`; `lower` holds the next one
  for (int32_t y = 0; y < toHeight; ++y, to += values) {
    const Sample s = SampleAt(y, height, toHeight);
    if (s.first != held) {
      if (s.first == held + 1)
        std::swap(upper, lower);
      else
        across(s.first, upper);
      across(s.first + 1, lower);
      held = s.first;
    }
    for (int64_t i = 0; i < values; ++i) {
      const int32_t sum = ((upper[i] * s.weight[0]) >> 16) + ((lower[i] * s.weight[1]) >> 16) + 2;
      to[i] = static_cast<uint8_t>(std::clamp(sum >> 2, 0, 255));
    }
  }
}

}  // namespace nn
