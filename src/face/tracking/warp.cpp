#include "face/tracking/warp.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "platform/saturate.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "face/tracking/warp.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"

#ifndef LT_WARP_BLOCK
#define LT_WARP_BLOCK
namespace {

constexpr int32_t kBlock = 64;  // crop pixels that are worked out together

// What the crop's pixels need of the picture: for one sample each the two pixels above and the two below in one word,
// for means n + 1 rows of pixels 0 to 3 and, with n = 5, of pixels 2 to 5.
struct Block {
  uint32_t pixels[6][2][kBlock];
  uint32_t x, y, dx, dy;  // 16.16 positions; only the fractions are read
};

}  // namespace
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;
using D = hn::ScalableTag<int32_t>;
using V = hn::Vec<D>;

// The weights of the right or lower neighbour, of 1024.
V Weights(uint32_t start, uint32_t step, int32_t first) {
  const D d;
  const V position = hn::Add(hn::Set(d, static_cast<int32_t>(start)),
                             hn::Mul(hn::Iota(d, first), hn::Set(d, static_cast<int32_t>(step))));
  const V left = hn::Sub(hn::Set(d, 65536), hn::And(position, hn::Set(d, 65535)));
  return hn::Sub(hn::Set(d, 1024), hn::ShiftRight<6>(left));
}

V Blend(V a, V b, V weight) { return hn::Add(hn::ShiftLeft<10>(a), hn::Mul(hn::Sub(b, a), weight)); }

template <int kByte>
V Byte(V words) {
  return hn::And(hn::ShiftRight<8 * kByte>(words), hn::Set(D(), 255));
}

V Load(const uint32_t* from) { return hn::BitCast(D(), hn::LoadU(hn::ScalableTag<uint32_t>(), from)); }

// The samples of one row between `kSamples` + 1 pixels.
template <int kSamples>
void Across(const Block& block, int32_t row, int32_t i, V weight, V* out) {
  const V words = Load(block.pixels[row][0] + i);
  const V p[4] = {Byte<0>(words), Byte<1>(words), Byte<2>(words), Byte<3>(words)};
  for (int k = 0; k < 3; ++k) out[k] = Blend(p[k], p[k + 1], weight);
  if (kSamples == 5) {
    const V more = Load(block.pixels[row][1] + i);
    const V fifth = Byte<2>(more), sixth = Byte<3>(more);
    out[3] = Blend(p[3], fifth, weight);
    out[4] = Blend(fifth, sixth, weight);
  }
}

template <int kSamples>
V MeanOf(const Block& block, int32_t i, V wx, V wy) {
  V above[5], below[5], sum = hn::Zero(D());
  Across<kSamples>(block, 0, i, wx, above);
  for (int row = 1; row <= kSamples; ++row) {
    Across<kSamples>(block, row, i, wx, below);
    for (int k = 0; k < kSamples; ++k) {
      sum = hn::Add(sum, hn::ShiftRight<20>(Blend(above[k], below[k], wy)));
      above[k] = below[k];
    }
  }
  // Exact for every sum of 9 or 25 bytes.
  return hn::ShiftRight<20>(hn::Mul(sum, hn::Set(D(), kSamples == 3 ? 116509 : 41944)));
}

V SampleOf(const Block& block, int32_t i, V wx, V wy) {
  const V words = Load(block.pixels[0][0] + i);
  return hn::ShiftRight<20>(
      Blend(Blend(Byte<0>(words), Byte<1>(words), wx), Blend(Byte<2>(words), Byte<3>(words), wx), wy));
}

// Writes whole vectors: `out` has room for a block.
void Samples(const Block& block, int32_t n, int32_t count, uint8_t* out) {
  const D d;
  for (int32_t i = 0; i < count; i += static_cast<int32_t>(hn::Lanes(d))) {
    const V wx = Weights(block.x, block.dx, i), wy = Weights(block.y, block.dy, i);
    const V grey = n == 1   ? SampleOf(block, i, wx, wy)
                   : n == 3 ? MeanOf<3>(block, i, wx, wy)
                            : MeanOf<5>(block, i, wx, wy);
    hn::StoreU(hn::DemoteTo(hn::Rebind<uint8_t, D>(), grey), hn::Rebind<uint8_t, D>(), out + i);
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace {

HWY_EXPORT(Samples);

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

// `kCount` neighbouring pixels as grey bytes of one word, the first in the lowest.
struct Luma {
  template <int kCount>
  uint32_t Take(const uint8_t* p) const {
    uint32_t word = 0;
    std::memcpy(&word, p, kCount);
    return word;
  }
};

struct SpacedLuma {  // every second byte
  template <int kCount>
  uint32_t Take(const uint8_t* p) const {
    uint32_t word = 0;
    for (int i = 0; i < kCount; ++i) word |= static_cast<uint32_t>(p[2 * i]) << 8 * i;
    return word;
  }
};

struct Colour {
  int32_t blue, green, red, step;  // byte offsets from the pixel's start
  template <int kCount>
  uint32_t Take(const uint8_t* p) const {
    uint32_t word = 0;
    for (int i = 0; i < kCount; ++i, p += step)
      word |= static_cast<uint32_t>((306 * p[red] + 601 * p[green] + 117 * p[blue]) >> 10) << 8 * i;
    return word;
  }
};

struct Source {
  const uint8_t* data;
  int64_t pitch, step;
};

struct Walk {
  int64_t x, y, dx, dy;  // 16.16 fixed point
};

// Reads what `count` crop pixels need, with kSamples x kSamples samples each.
template <int kSamples, typename Pixel>
void Gather(const Pixel& pixel, const Source source, Walk walk, int32_t count, Block* block) {
  const uint8_t* const data = source.data - kSamples / 2 * (source.pitch + source.step);
  for (int32_t i = 0; i < count; ++i, walk.x += walk.dx, walk.y += walk.dy) {
    const uint8_t* p = data + (walk.y >> 16) * source.pitch + (walk.x >> 16) * source.step;
    if constexpr (kSamples == 1) {
      block->pixels[0][0][i] = pixel.template Take<2>(p) | pixel.template Take<2>(p + source.pitch) << 16;
    } else {
      for (int row = 0; row <= kSamples; ++row, p += source.pitch) {
        block->pixels[row][0][i] = pixel.template Take<4>(p);
        if (kSamples == 5) block->pixels[row][1][i] = pixel.template Take<4>(p + 2 * source.step);
      }
    }
  }
}

template <typename Pixel>
void WarpRow(uint8_t* out, int64_t count, const Pixel& pixel, const Source& source, Walk walk, int32_t n) {
  const auto gather = n == 1 ? Gather<1, Pixel> : n == 3 ? Gather<3, Pixel> : Gather<5, Pixel>;
  Block block;
  block.dx = static_cast<uint32_t>(walk.dx);
  block.dy = static_cast<uint32_t>(walk.dy);
  for (; count > 0; count -= kBlock, out += kBlock) {
    const auto now = static_cast<int32_t>(std::min<int64_t>(count, kBlock));
    block.x = static_cast<uint32_t>(walk.x);
    block.y = static_cast<uint32_t>(walk.y);
    gather(pixel, source, walk, now, &block);
    walk.x += now * walk.dx;
    walk.y += now * walk.dy;
    uint8_t grey[kBlock];
    HWY_DYNAMIC_DISPATCH(Samples)(block, n, now, grey);
    std::copy_n(grey, now, out);
  }
}

}  // namespace

void LT_WarpGrey(uint8_t* crop, int32_t side, const pixels::View& picture, const face::Map& to_picture, uint8_t* mask) {
  std::fill_n(crop, static_cast<size_t>(side) * side, uint8_t{0});
  if (mask != nullptr) std::fill_n(mask, static_cast<size_t>(side) * side, uint8_t{0});
  const double* m = to_picture.m;
  const double scale = std::hypot(m[0], m[1]);
  // Farther out no crop touches a picture; the sums below stay within 64 bits.
  if (!(scale < 1e6 && std::abs(m[2]) < 1e9 && std::abs(m[5]) < 1e9) || picture.layout == nullptr) return;
  const int32_t n = scale > 5.5 ? 5 : scale > 3 ? 3 : 1;
  const auto fixed = [](double value) { return SaturatingTruncate<int64_t>(value * 65536); };
  const int64_t dx = fixed(m[0]), dy = fixed(-m[1]), start_x = fixed(m[2]), start_y = fixed(m[5]);
  const int64_t low = static_cast<int64_t>(n / 2) << 16;
  const int64_t right = static_cast<int64_t>(picture.width - 1 - n / 2) << 16;
  const int64_t bottom = static_cast<int64_t>(picture.height - 1 - n / 2) << 16;

  const auto part = picture.Parts();
  const bool colour = face::KindOf(picture) == face::PixelKind::kBgr;
  const uint8_t* first = colour ? std::min(part[0].data, part[2].data) : part[0].data;
  const Source source{first, part[0].pitch, part[0].step};
  const Colour pixel{static_cast<int32_t>(part[0].data - first), static_cast<int32_t>(part[1].data - first),
                     static_cast<int32_t>(part[2].data - first), part[0].step};
  for (int32_t v = 0; v < side; ++v) {
    const int64_t x = start_x - v * dy, y = start_y + v * dx;
    const Range across = StepsInside(x, dx, low, right, side), down = StepsInside(y, dy, low, bottom, side);
    const int64_t from = std::max(across.first, down.first), count = std::min(across.end, down.end) - from;
    if (count <= 0) continue;
    uint8_t* out = crop + static_cast<int64_t>(v) * side + from;
    if (mask != nullptr) std::fill_n(mask + (out - crop), count, uint8_t{250});
    const auto warp = [&](const auto& reader) {
      WarpRow(out, count, reader, source, {x + from * dx, y + from * dy, dx, dy}, n);
    };
    if (colour)
      warp(pixel);
    else if (source.step == 1)
      warp(Luma());
    else
      warp(SpacedLuma());
  }
}

bool LT_IsDark(const uint8_t* pixels, int32_t count) {
  int64_t sum = 0;
  for (int32_t i = 0; i < count; i += 8) sum += pixels[i];
  return sum < 70 * static_cast<int64_t>((count + 7) / 8);
}

void face::Brighten(uint8_t* pixels, int32_t count) {
  static const std::array<uint8_t, 256> table = [] {
    std::array<uint8_t, 256> made{};
    for (int v = 0; v < 256; ++v) made[static_cast<size_t>(v)] = SaturatingTruncate<uint8_t>(std::log(v + 1.0) * 46);
    return made;
  }();
  for (int32_t i = 0; i < count; ++i) pixels[i] = table[pixels[i]];
}
#endif  // HWY_ONCE
