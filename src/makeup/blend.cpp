// Frames are painted in strips: a strip's colours are loaded, changed by the mode and stored where the mask has weight.
// Chroma is shared by two pixels; where two rows share it too, the lower one decides.
#include "makeup/blend.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kit/convert.h"
#include "kit/mask.h"
#include "kit/strips.h"
#include "makeup/blend_modes.h"
#include "platform/saturate.h"

namespace {

using kit::kStripPixels;

// What each layout does with the modes 16, 32 ... 112: paints (+), leaves the picture alone (-), or reads the mode as
// flags (f).
struct Modes {
  uint32_t format;
  char does[8];
};
constexpr Modes kModes[] = {
    {MK_FMT_NV21, "+-++f++"},   {MK_FMT_NV12, "+-++f++"},    {MK_FMT_YUYV, "+++++++"},
    {MK_FMT_YVYU_R, "+-+-f--"}, {MK_FMT_I422, "+-+-f--"},    {MK_FMT_NV16, "+-+-f--"},
    {MK_FMT_I420, "+-+-f-+"},   {MK_FMT_PACKED7, "++++---"}, {MK_FMT_PACKED6, "-------"},
};
constexpr Modes kOtherFrames = {0, "++++f-f"};
constexpr char kLeaves = '-', kFlags = 'f';

char WhatHappens(uint32_t format, int64_t mode) {
  const auto row =
      std::find_if(std::begin(kModes), std::end(kModes), [&](const Modes& m) { return m.format == format; });
  const Modes& modes = row != std::end(kModes) ? *row : kOtherFrames;
  if (mode >= 16 && mode <= 112 && mode % 16 == 0) return modes.does[mode / 16 - 1];
  return format == MK_FMT_PACKED7 || format == MK_FMT_PACKED6 ? kLeaves : kFlags;
}

struct Paint {
  int32_t colour[3];  // red, green, blue
  int32_t level;      // 0 to 256
  int32_t mean() const { return (colour[0] + colour[1] + colour[2]) / 3; }
};

struct Strip {
  int64_t count;
  alignas(64) uint8_t luma[kStripPixels];
  kit::SharedChroma chroma;
  uint8_t mask[kStripPixels];
};

int32_t Towards(int32_t from, int32_t to, int32_t level) { return (to * level + from * (256 - level)) >> 8; }
int32_t Screened(int32_t p, int32_t c) { return 255 - (255 - p) * (255 - c) / 255; }

// ---- Modes on red, green and blue ----
// Each changes one channel of a strip: `c` is the colour's part in it.

using ChangeChannel = void (*)(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples);

void Screen(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  for (int64_t x = 0; x < strip.count; ++x)
    samples[x] = static_cast<uint8_t>(Towards(samples[x], Screened(samples[x], c * strip.mask[x] / 255), paint.level));
}

void Add(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  for (int64_t x = 0; x < strip.count; ++x) {
    const int32_t sum = std::min(samples[x] + ((c * strip.mask[x] + 128) >> 8), 255);
    samples[x] = static_cast<uint8_t>(Towards(samples[x], sum, paint.level));
  }
}

void Dodge(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  for (int64_t x = 0; x < strip.count; ++x) {
    const int32_t part = c * strip.mask[x] / 255, p = samples[x];
    samples[x] = static_cast<uint8_t>(Towards(p, part == 255 ? p : std::min(p * 255 / (255 - part), 255), paint.level));
  }
}

void LumaScreen(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  for (int64_t x = 0; x < strip.count; ++x) {
    const int32_t part = (c * strip.mask[x]) >> 8, p = samples[x];
    const int32_t lit = 256 - (((256 - p) * (256 - part)) >> 8);
    samples[x] = Byte(Towards(p, lit, paint.level * strip.luma[x] / 100));
  }
}

// Where each value of a channel is drawn to.
void MakeTints(int32_t c, int32_t tints[256]) {
  for (int32_t p = 0; p < 256; ++p) tints[p] = std::min(c * p / (p - c + 256), 255);
}

void Tint(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  int32_t tints[256];
  MakeTints(c, tints);
  const int32_t mean = paint.mean(), base = paint.level * (255 - mean) / 765, slope = paint.level * (mean + 255);
  for (int64_t x = 0; x < strip.count; ++x) {
    const int32_t strength = base + (slope * strip.luma[x & ~int64_t{1}] >> 16), p = samples[x];
    samples[x] = Byte(p - ((strength * strip.mask[x] * (p - tints[p])) >> 16));
  }
}

// The same for pictures in packed colours, which round in their own way. `luma` is the pixel's first byte there.
void MultiplyColour(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  for (int64_t x = 0; x < strip.count; ++x) {
    const int32_t faded = ((256 - strip.mask[x]) * 255 + strip.mask[x] * c) >> 8;
    samples[x] = Byte(Towards(samples[x], samples[x] * faded / 255, paint.level));
  }
}

void AddColour(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  for (int64_t x = 0; x < strip.count; ++x) {
    const int32_t sum = std::min(samples[x] + ((c * strip.mask[x]) >> 8), 255);
    samples[x] = static_cast<uint8_t>(Towards(samples[x], sum, paint.level));
  }
}

void TintColour(const Paint& paint, int32_t c, const Strip& strip, uint8_t* samples) {
  int32_t tints[256];
  MakeTints(c, tints);
  const int32_t mean = paint.mean(), base = paint.level * (255 - mean) / 765, slope = paint.level * (mean + 255);
  for (int64_t x = 0; x < strip.count; ++x) {
    const int32_t m = strip.mask[x], p = samples[x], strength = strip.luma[x] * slope / (255 * 255) + base;
    const int32_t tinted = ((m - 1) * tints[p] + (256 - m) * p) / 255;
    samples[x] = Byte((tinted * strength + p * (256 - strength)) / 256);
  }
}

struct ColourMode {
  int64_t mode;
  ChangeChannel on_frames, on_colours;
  int32_t least;     // a pair is painted when one of its mask values reaches this,
  bool both;         // or both do
  int32_t rounding;  // of the pair's chroma
};
constexpr ColourMode kColourModes[] = {
    {MK_BLEND_MULTIPLY, nullptr, MultiplyColour, 2, false, 0},
    {MK_BLEND_SCREEN, Screen, Screen, 1, false, 0},
    {MK_BLEND_TINT, Tint, TintColour, 2, false, 0},
    {MK_BLEND_ADD, Add, AddColour, 2, false, 1},
    {MK_BLEND_DODGE, Dodge, nullptr, 2, false, 0},
    {MK_BLEND_LUMA_SCREEN, LumaScreen, nullptr, 1, true, 0},
};

void PaintInColours(const Paint& paint, const ColourMode& mode, Strip* strip) {
  kit::Strip colours;
  std::copy_n(strip->luma, strip->count, colours.samples[0]);
  kit::YuvToRgb(strip->chroma, strip->count, &colours);
  for (int i = 0; i < 3; ++i) mode.on_frames(paint, paint.colour[i], *strip, colours.samples[i]);
  kit::RgbToYuv(&colours, strip->count);
  for (int64_t x = 0; x < strip->count; x += 2) {
    const int32_t a = strip->mask[x], b = strip->mask[x + 1];
    if ((mode.both ? std::min(a, b) : std::max(a, b)) < mode.least) continue;
    const auto mean = [&](const uint8_t* samples) {
      return static_cast<uint8_t>((samples[x] + samples[x + 1] + mode.rounding) >> 1);
    };
    strip->luma[x] = colours.samples[0][x];
    strip->luma[x + 1] = colours.samples[0][x + 1];
    strip->chroma.u[x / 2] = mean(colours.samples[1]);
    strip->chroma.v[x / 2] = mean(colours.samples[2]);
  }
}

// ---- Multiplication, on luma and chroma themselves ----

// The matrix to colours, times the colour, times the matrix back, in 1/2^23.
struct Product {
  int64_t yy, yv, yu, uu, uy, uv, vu, vy, vv;
  explicit Product(const int32_t colour[3]) {
    const int64_t r = colour[0], g = colour[1], b = colour[2];
    yy = 9797 * r + 19234 * g + 3735 * b;
    yv = 11169 * r - 11175 * g;
    yu = 7590 * b - 7578 * g;
    uu = 29030 * b + 3731 * g;
    uy = 14286 * b - 9469 * g - 4816 * r;
    uv = 5502 * g - 5491 * r;
    vu = 6648 * g - 6658 * b;
    vy = 20152 * r - 16875 * g - 3276 * b;
    vv = 22973 * r + 9804 * g;
  }
};

void Multiply(const Paint& paint, const Product& by, Strip* strip) {
  const int64_t level = paint.level;
  const auto mix = [level](int64_t old_value, int64_t product, int64_t m) {
    return ((256 - level) * 256 * old_value + level * (m * product + (256 - m) * old_value)) >> 16;
  };
  const auto store = [](int64_t v) { return Byte(v); };
  for (int64_t x = 0; x < strip->count; x += 2) {
    const int64_t m[2] = {strip->mask[x], strip->mask[x + 1]};
    if (m[0] < 2 && m[1] < 2) continue;
    const int64_t u = strip->chroma.u[x / 2] - 128, v = strip->chroma.v[x / 2] - 128;
    const int64_t luma = (strip->luma[x] + strip->luma[x + 1]) >> 1, both = (m[0] + m[1]) >> 1;
    for (int i = 0; i < 2; ++i) {
      uint8_t& y = strip->luma[x + i];
      y = store(mix(y, (by.yy * y + by.yv * v + by.yu * u) >> 23, m[i]));
    }
    strip->chroma.u[x / 2] = store(mix(u, (by.uu * u + by.uy * luma + by.uv * v) >> 23, both) + 128);
    strip->chroma.v[x / 2] = store(mix(v, (by.vu * u + by.vy * luma + by.vv * v) >> 23, both) + 128);
  }
}

// ---- Plain blending towards the colour, with flags ----

struct Plain {
  int32_t yuv[3];
  int64_t level, flags, mean;
};

void Blend(const Plain& plain, Strip* strip) {
  for (int64_t x = 0; x < strip->count; ++x) {
    uint8_t& luma = strip->luma[x];
    int64_t w = plain.level * strip->mask[x] / 256;
    if ((plain.flags & MK_BLEND_FLAG_LUMA) != 0) w = w * luma / 256;
    if (w <= 0) continue;
    w = std::min<int64_t>(w, 256);
    const auto mix = [w](int64_t from, int64_t to) {
      return static_cast<uint8_t>((w * to + (256 - w) * from + 128) >> 8);
    };
    if ((plain.flags & MK_BLEND_FLAG_SHIFT) != 0) {
      const int64_t moved = w * (plain.yuv[0] - plain.mean) + 256 * luma;
      luma = Byte((moved + (moved >= 0 ? 128 : -129)) / 256);
    } else {
      luma = mix(luma, plain.yuv[0]);
    }
    if (x % 2 == 0) continue;  // the odd pixel decides on the chroma of both
    strip->chroma.u[x / 2] = mix(strip->chroma.u[x / 2], plain.yuv[1]);
    strip->chroma.v[x / 2] = mix(strip->chroma.v[x / 2], plain.yuv[2]);
  }
}

// ---- Walking over the region ----

struct Region {
  pixels::View frame;
  MkRect rect;  // inside frame and mask, on whole pairs of pixels and rows
  const MkMask* mask;

  const uint8_t* MaskAt(int64_t x, int64_t y) const {
    return mask->data + (y - mask->rect.top) * mask->pitch + (x - mask->rect.left);
  }
};

// Calls change(&strip) along the region's rows and stores what it leaves. Where every pixel has chroma of its own it
// stands in the strip as a pair.
template <typename Change>
void ForStrips(const Region& region, Change change, bool store = true) {
  const pixels::View& frame = region.frame;
  const int shift_x = frame.layout->chroma_x, shift_y = frame.layout->chroma_y, repeat = shift_x == 0 ? 2 : 1;
  Strip strip;
  uint8_t row[kStripPixels];
  for (int64_t y = region.rect.top; y < region.rect.bottom; ++y)
    for (int64_t x = region.rect.left; x < region.rect.right; x += kStripPixels / repeat) {
      const int64_t count = std::min(region.rect.right - x, kStripPixels / repeat);
      strip.count = count * repeat;
      if (repeat == 1) {
        LoadRow(frame, 0, x, y, 1, count, strip.luma);
        std::copy_n(region.MaskAt(x, y), count, strip.mask);
      } else {
        LoadRow(frame, 0, x, y, 1, count, row);
        kit::Repeat(row, count, strip.luma);
        kit::Repeat(region.MaskAt(x, y), count, strip.mask);
      }
      const int64_t pairs = strip.count / 2;
      LoadRow(frame, 1, x, y, 3 - repeat, pairs, strip.chroma.u);
      LoadRow(frame, 2, x, y, 3 - repeat, pairs, strip.chroma.v);
      change(&strip);
      if (!store) continue;
      for (int64_t i = 0; repeat == 2 && i < count; ++i) strip.luma[i] = strip.luma[2 * i];
      StoreRow(frame, 0, x, y, count, strip.luma);
      if (shift_y == 1 && y % 2 == 0) continue;
      StoreRow(frame, 1, x >> shift_x, y >> shift_y, pairs, strip.chroma.u);
      StoreRow(frame, 2, x >> shift_x, y >> shift_y, pairs, strip.chroma.v);
    }
}

// The mean luma under the mask; false when it has no weight.
bool MeasureMean(const Region& region, int64_t* mean) {
  int64_t sum = 0, weights = 0;
  const auto measure = [&](const Strip* strip) {
    for (int64_t x = 0; x < strip->count; ++x) {
      if (strip->mask[x] <= 1) continue;
      sum += strip->mask[x] * strip->luma[x];
      weights += strip->mask[x];
    }
  };
  ForStrips(region, measure, false);
  if (weights == 0) return false;
  *mean = (sum + weights / 2) / weights;
  return true;
}

void BlendWithFlags(const Region& region, const Paint& paint, int64_t flags) {
  if (paint.level <= 0) return;
  uint32_t yuv;
  BK_RgbToYuv(static_cast<uint32_t>(paint.colour[0] << 16 | paint.colour[1] << 8 | paint.colour[2]), &yuv);
  Plain plain = {
      {static_cast<int32_t>(yuv >> 16 & 255), static_cast<int32_t>(yuv >> 8 & 255), static_cast<int32_t>(yuv & 255)},
      paint.level,
      flags,
      0};
  if ((flags & (MK_BLEND_FLAG_ADAPT | MK_BLEND_FLAG_SHIFT)) != 0 && !MeasureMean(region, &plain.mean)) return;
  if ((flags & MK_BLEND_FLAG_ADAPT) != 0)
    plain.level = (plain.mean + 64) * plain.level * 64 / ((std::abs(plain.mean - plain.yuv[0]) + 32) * 256);
  ForStrips(region, [&plain](Strip* strip) { Blend(plain, strip); });
}

void BlendColours(const Region& region, const Paint& paint, ChangeChannel change) {
  Strip strip;
  uint8_t channel[3][kStripPixels];
  for (int64_t y = region.rect.top; y < region.rect.bottom; ++y)
    for (int64_t x = region.rect.left; x < region.rect.right; x += kStripPixels) {
      strip.count = std::min(region.rect.right - x, kStripPixels);
      std::copy_n(region.MaskAt(x, y), strip.count, strip.mask);
      for (int i = 0; i < 3; ++i) LoadRow(region.frame, i, x, y, 1, strip.count, channel[i]);
      std::copy_n(channel[0], strip.count, strip.luma);
      for (int i = 0; i < 3; ++i) {
        change(paint, paint.colour[region.frame.layout->blue_first ? 2 - i : i], strip, channel[i]);
        StoreRow(region.frame, i, x, y, strip.count, channel[i]);
      }
    }
}

}  // namespace

void MK_BlendColor(MkImage* image, const MkMask* mask, uint32_t colour, int64_t level, int64_t mode) {
  const pixels::Layout* layout = pixels::LayoutOfMkImage(image->format);
  Region region = {pixels::ViewOf(layout, image->width, image->height, image->plane, image->pitch), mask->rect, mask};
  if (region.frame.layout == nullptr || layout->components != 3 || mask->data == nullptr) return;
  const bool colours = !layout->yuv;
  BK_RectClip(&region.rect, 0, 0, image->width, image->height);
  region.rect = {(region.rect.left + 1) & ~1, (region.rect.top + 1) & ~1, region.rect.right & ~1,
                 region.rect.bottom & ~1};
  const char happens = WhatHappens(image->format, mode);
  if (happens == kLeaves || kit::RectIsEmpty(region.rect)) return;
  const Paint paint = {{static_cast<int32_t>(colour & 255), static_cast<int32_t>(colour >> 8 & 255),
                        static_cast<int32_t>(colour >> 16 & 255)},
                       static_cast<int32_t>(std::clamp<int64_t>(level, 0, 256))};
  if (happens == kFlags) return BlendWithFlags(region, paint, mode & 7);
  if (mode == MK_BLEND_HSV) return makeup::BlendHsv(region.frame, region.rect, *mask, colour, paint.level);
  const ColourMode& row = *std::find_if(std::begin(kColourModes), std::end(kColourModes),
                                        [mode](const ColourMode& candidate) { return candidate.mode == mode; });
  if (colours) return BlendColours(region, paint, row.on_colours);
  if (mode == MK_BLEND_MULTIPLY) {
    const Product product(paint.colour);
    return ForStrips(region, [&](Strip* strip) { Multiply(paint, product, strip); });
  }
  ForStrips(region, [&](Strip* strip) { PaintInColours(paint, row, strip); });
}
