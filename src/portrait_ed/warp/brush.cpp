#include "portrait_ed/warp/brush.h"

#include <cmath>

#include "platform/saturate.h"

namespace portrait_ed {
namespace {

uint8_t* FirstDrawn(const std::array<pixels::Samples, 3>& parts, bool colours) {
  return colours ? std::min({parts[0].data, parts[1].data, parts[2].data}) : parts[0].data;
}

}  // namespace

const LightCurves& lightCurves() {
  static const LightCurves curves = [] {
    LightCurves built;
    for (int i = 0; i < 256; ++i) {
      const float x = static_cast<float>(i) / 255.0f;
      const float exponent = std::pow(x, 1.8f) * -0.4f + 0.95f;
      built.dark[i] = SaturatingRound<uint8_t>(x * x * 255.0f);
      built.bright[i] = SaturatingRound<uint8_t>(255.0f * std::pow(x, exponent));
    }
    return built;
  }();
  return curves;
}

Brush::Brush(const pixels::View& to, const pixels::View& from)
    : to_(to), from_(from), to_parts_(to.Parts()), from_parts_(from.Parts()) {
  const pixels::Layout& layout = *to.layout;
  colours_ = layout.family == pixels::Family::kRgb;
  has_chroma_ = layout.yuv && layout.components == 3;
  bytes_ = layout.PixelBytes();
  first_ = FirstDrawn(to_parts_, colours_);
  sampler_ = {FirstDrawn(from_parts_, colours_), from.pitch[0], static_cast<int32_t>(from.width),
              static_cast<int32_t>(from.height)};
}

void Brush::CopySharedChroma(int64_t x, int64_t y, int32_t from_x, int32_t from_y) const {
  for (int i = 1; i < 3; ++i) {
    const pixels::Samples &to = to_parts_[i], &from = from_parts_[i];
    const int64_t sample_x = x >> to.shift_x, sample_y = y >> to.shift_y;
    if ((x & to.shift_x) != 0 || (y & to.shift_y) != 0 || sample_x > to.last_x || sample_y > to.last_y) continue;
    // Half a sample further: the nearest one, not the one before.
    const int32_t column = Advance(from_x, (kOne / 2) << from.shift_x) >> kFraction;
    const int32_t row = Advance(from_y, (kOne / 2) << from.shift_y) >> kFraction;
    to.data[sample_y * to.pitch + sample_x * to.step] = from.at(std::max(column, 0), std::max(row, 0));
  }
}

// Lightens the luma of a colour and keeps its chroma.
void Brush::LightColours(uint8_t* pixel, int32_t dark, int32_t bright) const {
  uint8_t& blue = pixel[to_parts_[0].data - first_];
  uint8_t& green = pixel[to_parts_[1].data - first_];
  uint8_t& red = pixel[to_parts_[2].data - first_];
  const int32_t y = (934 * blue + 4809 * green + 2449 * red + 4096) >> 13;
  const int32_t u = Byte((((blue - y) * 4605 + 4096) >> 13) + 128) - 128;
  const int32_t v = Byte((((red - y) * 5820 + 4096) >> 13) + 128) - 128;
  const int32_t lit = Blend(y, dark, bright) * 8192 + 4096;
  blue = Byte((lit + 14573 * u) >> 13);
  green = Byte((lit - 2830 * u - 5873 * v) >> 13);
  red = Byte((lit + 11530 * v) >> 13);
}

}  // namespace portrait_ed
