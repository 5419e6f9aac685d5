#include "face/tracking/warp.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/saturate.h"

namespace {

// Positions are 16.16 fixed point.
struct Range {
  int64_t first, end;
};

// The steps i with low <= start + i * step < high.
Range StepsInside(int64_t start, int64_t step, int64_t low, int64_t high, int64_t count) {
  if (step == 0) return start >= low && start < high ? Range{0, count} : Range{0, 0};
  const auto floor = [](int64_t a, int64_t b) { return a / b - (a % b != 0 && (a < 0) != (b < 0)); };
  // The least i with start + i * step >= low, or for a negative step the least with start + i * step < high.
  const int64_t first = step > 0 ? -floor(start - low, step) : floor(start - high, -step) + 1;
  const int64_t end = step > 0 ? -floor(start - high, step) : floor(start - low, -step) + 1;
  return {std::clamp<int64_t>(first, 0, count), std::clamp<int64_t>(end, 0, count)};
}

struct Luma {
  static int32_t Grey(const uint8_t* p) { return *p; }
};

struct Colour {
  int32_t blue, green, red;  // byte offsets from the pixel's start
  int32_t Grey(const uint8_t* p) const { return (306 * p[red] + 601 * p[green] + 117 * p[blue]) >> 10; }
};

struct Source {
  const uint8_t* data;
  int64_t pitch, step;
};

template <typename Pixel>
int32_t Sample(const Pixel& pixel, const uint8_t* p, const Source& source, int32_t wx, int32_t wy) {
  const uint8_t* below = p + source.pitch;
  const int32_t upper = pixel.Grey(p) * wx + pixel.Grey(p + source.step) * (1024 - wx);
  const int32_t lower = pixel.Grey(below) * wx + pixel.Grey(below + source.step) * (1024 - wx);
  return (upper * wy + lower * (1024 - wy)) >> 20;
}

template <typename Pixel>
void WarpRow(uint8_t* out, int64_t count, const Pixel& pixel, const Source& source, int64_t x, int64_t y, int64_t dx,
             int64_t dy, int32_t n) {
  for (int64_t i = 0; i < count; ++i, x += dx, y += dy) {
    const int32_t wx = static_cast<int32_t>(65536 - (x & 65535)) >> 6,
                  wy = static_cast<int32_t>(65536 - (y & 65535)) >> 6;
    const uint8_t* corner = source.data + ((y >> 16) - n / 2) * source.pitch + ((x >> 16) - n / 2) * source.step;
    int32_t sum = 0;
    for (int32_t row = 0; row < n; ++row)
      for (int32_t column = 0; column < n; ++column)
        sum += Sample(pixel, corner + row * source.pitch + column * source.step, source, wx, wy);
    out[i] = static_cast<uint8_t>(sum / (n * n));
  }
}

}  // namespace

void LT_WarpGrey(uint8_t* crop, int32_t side, const face::PixelView& picture, const LT_Map& to_picture) {
  std::fill_n(crop, static_cast<size_t>(side) * side, uint8_t{0});
  const double* m = to_picture.m;
  const double scale = std::hypot(m[0], m[1]);
  // Farther out no crop touches a picture; the sums below stay within 64 bits.
  if (!(scale < 1e6 && std::abs(m[2]) < 1e9 && std::abs(m[5]) < 1e9) || picture.kind == face::PixelKind::kNone) return;
  const int32_t n = scale > 5.5 ? 5 : scale > 3 ? 3 : 1;
  const auto fixed = [](double value) { return SaturatingTruncate<int64_t>(value * 65536); };
  const int64_t dx = fixed(m[0]), dy = fixed(-m[1]), start_x = fixed(m[2]), start_y = fixed(m[5]);
  const int64_t low = static_cast<int64_t>(n / 2) << 16;
  const int64_t right = static_cast<int64_t>(picture.width - 1 - n / 2) << 16;
  const int64_t bottom = static_cast<int64_t>(picture.height - 1 - n / 2) << 16;

  const face::Samples* part = picture.part;
  const bool colour = picture.kind == face::PixelKind::kBgr;
  const uint8_t* first = colour ? std::min(part[0].data, part[2].data) : part[0].data;
  const Source source{first, part[0].pitch, part[0].step};
  const Colour pixel{static_cast<int32_t>(part[0].data - first), static_cast<int32_t>(part[1].data - first),
                     static_cast<int32_t>(part[2].data - first)};
  for (int32_t v = 0; v < side; ++v) {
    const int64_t x = start_x - v * dy, y = start_y + v * dx;
    const Range across = StepsInside(x, dx, low, right, side), down = StepsInside(y, dy, low, bottom, side);
    const int64_t from = std::max(across.first, down.first), count = std::min(across.end, down.end) - from;
    if (count <= 0) continue;
    uint8_t* out = crop + static_cast<int64_t>(v) * side + from;
    if (colour)
      WarpRow(out, count, pixel, source, x + from * dx, y + from * dy, dx, dy, n);
    else
      WarpRow(out, count, Luma(), source, x + from * dx, y + from * dy, dx, dy, n);
  }
}

bool LT_IsDark(const uint8_t* pixels, int32_t count) {
  int64_t sum = 0;
  for (int32_t i = 0; i < count; i += 8) sum += pixels[i];
  return sum < 70 * static_cast<int64_t>((count + 7) / 8);
}

void LT_Brighten(uint8_t* pixels, int32_t count) {
  static const std::array<uint8_t, 256> table = [] {
    std::array<uint8_t, 256> made{};
    for (int v = 0; v < 256; ++v) made[static_cast<size_t>(v)] = SaturatingTruncate<uint8_t>(std::log(v + 1.0) * 46);
    return made;
  }();
  for (int32_t i = 0; i < count; ++i) pixels[i] = table[pixels[i]];
}
