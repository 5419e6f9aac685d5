// Pictures are converted in strips short enough to stay in the first cache: components in, one of the two colour
// formulas, components out.
#include "kit/convert.h"

#include <algorithm>
#include <array>

#include "kit/fast_math.h"
#include "kit/strips.h"
#include "platform/saturate.h"

namespace {

using kit::Strip;

constexpr int64_t kStrip = kit::kStripPixels;

struct Rgb {
  uint8_t r, g, b;
};

// Takes components of 0 to 255; 16384 is half of 2^15, for rounding. y = 100, u = 128, v = 228
// gives red 100 + 140 = 240, green 100 - 71 = 29 and blue 100. The factors match TermsOf in
// colour_rows.cpp.
Rgb ToRgb(int32_t y, int32_t u, int32_t v) {
  u -= 128;
  v -= 128;
  return {Byte((32768 * y + 45941 * v + 16384) >> 15), Byte((32768 * y - 11277 * u - 23401 * v + 16384) >> 15),
          Byte((32768 * y + 58065 * u + 16384) >> 15)};
}

// Luma, and the chroma terms before their last rounding: chroma is ((term + 16384) >> 15) + 128.
struct YuvTerms {
  // y is finished, 0 to 255; u and v are signed, scaled by 2^15 and still without the offset of
  // 128.
  int32_t y, u, v;
};

// The luma factors add up to 32769, one above 2^15. For a grey of value c, s >> 8 is exactly 128 *
// c, so both chroma terms are 0 and chroma comes out at 128. The shifts match the vector code,
// which drops the same bits.
YuvTerms ToYuv(int32_t r, int32_t g, int32_t b) {
  const int32_t s = 9798 * r + 19235 * g + 3736 * b;
  return {(s + 16384) >> 15, ((128 * b - (s >> 8)) * 18492) >> 7, ((128 * r - (s >> 8)) * 23372) >> 7};
}

// Pure red reaches 128 + 128 = 256 here, hence Byte.
uint8_t Chroma(int32_t term) { return Byte(((term + 16384) >> 15) + 128); }

// ---- Pictures ----

// To a format without shared chroma.
void ConvertPixels(const pixels::View& from, const pixels::View& to) {
  const bool to_rgb = from.layout->yuv && !to.layout->yuv;
  const bool to_yuv = !from.layout->yuv && to.layout->yuv;
  // Packed 4:2:2 grows: from the end on, it may do so in its own buffer.
  const bool backwards = !from.layout->planar && from.layout->chroma_x == 1;
  const int64_t strips = (from.width + kStrip - 1) / kStrip;
  Strip strip;
  kit::SharedChroma chroma;
  for (int64_t row = 0; row < from.height; ++row)
    for (int64_t i = 0; i < strips; ++i) {
      // Only the coordinates are mirrored: going backwards, the last row comes first and each row
      // starts with its last strip, the one that may be shorter than kStrip.
      const int64_t y = backwards ? from.height - 1 - row : row;
      const int64_t x = (backwards ? strips - 1 - i : i) * kStrip, count = std::min(kStrip, from.width - x);
      // Where LoadShared succeeds, chroma stays at one sample for two pixels and its terms are
      // computed once a pair. Otherwise LoadStrip fetches all components, and with neither flag
      // set they are merely rearranged.
      if (to_rgb && kit::LoadShared(from, x, y, count, strip.samples[0], &chroma)) {
        kit::YuvToRgb(chroma, count, &strip);
      } else {
        kit::LoadStrip(from, x, y, count, &strip);
        if (to_rgb) kit::YuvToRgb(&strip, count);
        if (to_yuv) kit::RgbToYuv(&strip, count);
      }
      kit::StoreStrip(to, x, y, count, strip);
    }
}

void ConvertToGrey(const pixels::View& from, const pixels::View& to) {
  Strip strip;
  for (int64_t y = 0; y < from.height; ++y)
    for (int64_t x = 0; x < from.width; x += kStrip) {
      const int64_t count = std::min(kStrip, from.width - x);
      kit::LoadStrip(from, x, y, count, &strip);
      // IsPair lets only kKitBgr through to grey, so the strip holds RGB here. Chroma is computed
      // too, but only sample row 0 is stored.
      kit::RgbToYuv(&strip, count);
      pixels::StoreRow(to, 0, x, y, count, strip.samples[0]);
    }
}

// Formats whose chroma is shared take its mean. Semi-planar 4:2:0 and groups of eight round it once; the others take
// the mean of what each pixel's chroma is rounded to. A last odd column or row has luma only, and none in packed
// formats.
struct SharedTarget {
  // References, not copies: both views have to outlive the target, as they do within
  // ConvertToShared.
  const pixels::View& from;
  const pixels::View& to;
  int64_t width;           // that is written
  int64_t strip = kStrip;  // pixels at a time
};

// Calls `strips` once for each strip of a full group of one or two rows. With two rows a group and
// a height of 5, it gets y = 0 and 2; row 4 has no partner, so its luma alone is stored here.
template <typename Strips>
void ForEachStrip(const SharedTarget& target, Strips strips) {
  const int64_t rows = int64_t{1} << target.to.layout->chroma_y;
  for (int64_t y = 0; y < target.from.height; y += rows)
    for (int64_t x = 0; x < target.width; x += target.strip) {
      const int64_t count = std::min(target.strip, target.width - x);
      if (y + rows <= target.from.height) {
        strips(x, y, count);
      } else {
        Strip strip;
        kit::LoadStrip(target.from, x, y, count, &strip);
        kit::RgbToYuv(&strip, count);
        pixels::StoreRow(target.to, 0, x, y, count, strip.samples[0]);
      }
    }
}

void ConvertToPairsOf420(const SharedTarget& target) {
  ForEachStrip(target, [&target](int64_t x, int64_t y, int64_t count) {
    Strip rows[2];
    kit::Luma2Chroma1 out;
    for (int i = 0; i < 2; ++i) kit::LoadStrip(target.from, x, y + i, count, &rows[i]);
    kit::RgbToYuv420(rows[0], rows[1], count, &out);
    // The lower row needs its luma only; the chroma for both rows goes out with the upper one.
    pixels::StoreRow(target.to, 0, x, y + 1, count, out.luma[1]);
    kit::StoreShared(target.to, x, y, count, out.luma[0], out.chroma);
  });
}

void ConvertToMeansOfValues(const SharedTarget& target) {
  const int rows = 1 << target.to.layout->chroma_y;
  ForEachStrip(target, [&](int64_t x, int64_t y, int64_t count) {
    Strip strips[2];
    for (int i = 0; i < rows; ++i) {
      kit::LoadStrip(target.from, x, y + i, count, &strips[i]);
      kit::RgbToYuv(&strips[i], count);
    }
    kit::SharedChroma chroma;
    for (int c = 0; c < 2; ++c) {
      uint8_t* mean = c == 0 ? chroma.u : chroma.v;
      // With one row a group, rows - 1 is 0 and both pointers name the same samples. For 10, 11
      // and 11, 11 the mean is (43 + 2) >> 2 = 11.
      const uint8_t *upper = strips[0].samples[c + 1], *lower = strips[rows - 1].samples[c + 1];
      // With one row this is (2 * a + 2 * b + 2) >> 2, which is (a + b + 1) >> 1.
      for (int64_t i = 0; i < count / 2; ++i)
        mean[i] = static_cast<uint8_t>((upper[2 * i] + upper[2 * i + 1] + lower[2 * i] + lower[2 * i + 1] + 2) >> 2);
    }
    if (rows == 2) pixels::StoreRow(target.to, 0, x, y + 1, count, strips[1].samples[0]);
    kit::StoreShared(target.to, x, y, count, strips[0].samples[0], chroma);
  });
}

void ConvertToGroupsOf8(const SharedTarget& target) {
  ForEachStrip(target, [&target](int64_t x, int64_t y, int64_t count) {
    Strip strip;
    kit::LoadStrip(target.from, x, y, count, &strip);
    uint8_t luma[kStrip], chroma[2][kStrip / 2];
    YuvTerms last = {};
    for (int64_t i = 0; i < count; ++i) {
      const YuvTerms terms = ToYuv(strip.samples[0][i], strip.samples[1][i], strip.samples[2][i]);
      luma[i] = static_cast<uint8_t>(terms.y);
      // An even pixel writes a provisional value from its neighbour in the previous pair; the odd
      // one that follows replaces it with the pair's own sum. Halving the sum and rounding over
      // 2^15 become one step: add 32768, shift by 16. This relies on an even `count`.
      chroma[0][i / 2] = Byte(((last.u + terms.u + 32768) >> 16) + 128);
      chroma[1][i / 2] = Byte(((last.v + terms.v + 32768) >> 16) + 128);
      last = terms;
    }
    pixels::StoreRow(target.to, 0, x, y, count, luma);
    for (int c = 0; c < 2; ++c) pixels::StoreRow(target.to, c + 1, x / 2, y, count / 2, chroma[c]);
  });
}

void ConvertToShared(const pixels::View& from, const pixels::View& to) {
  const pixels::Layout& layout = *to.layout;
  const int64_t group = layout.component[0].period;
  // Packed formats are written in whole groups only: with 8 pixels a group and a width of 21, 16
  // columns are written. Planar ones keep the full width.
  const SharedTarget target = {from, to, layout.planar ? from.width : from.width / group * group};
  if (group == 8) return ConvertToGroupsOf8(target);
  // Two rows and their results at once: half strips leave the first cache room.
  if (layout.planes == 2 && layout.chroma_y == 1) return ConvertToPairsOf420({from, to, target.width, kStrip / 2});
  ConvertToMeansOfValues(target);
}

// kKitBgr is the hub: it goes to everything but kKitBgrPlanes, and all but the planes and grey
// come back to it. The planes pair with kKitYuv alone.
bool IsPair(uint32_t from, uint32_t to) {
  if (from == kKitYuv && to == kKitBgrPlanes) return true;
  if (from == kKitBgrPlanes && to == kKitYuv) return true;
  if (from == kKitRgb && to == kKitRgb565) return true;
  if (from == kKitBgr) return to != kKitBgrPlanes;
  return to == kKitBgr && from != kKitBgrPlanes && from != kKitGrey;
}

}  // namespace

Result BK_ConvertImage(const BK_Image* source, const BK_Image* destination) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  if (source->format == destination->format) {
    // BK_CopyImage takes a destination it may modify, so it gets a copy of the structure; changes
    // to its fields do not reach the caller.
    BK_Image copy = *destination;
    return BK_CopyImage(source, &copy);
  }
  // The loops take width and height from the source, so the destination needs room for that size.
  const pixels::View from = kit::PixelsOf(*source), to = kit::PixelsOf(*destination);
  if (from.layout == nullptr || to.layout == nullptr || !IsPair(from.layout->kit, to.layout->kit))
    return kErrorUnsupportedFormat;
  if (to.layout->components == 1) {
    ConvertToGrey(from, to);
  } else if (to.layout->chroma_x == 1) {
    ConvertToShared(from, to);
  } else {
    ConvertPixels(from, to);
  }
  return kOk;
}

// ---- Single colours ----

void BK_YuvToRgb(uint32_t yuv, uint32_t* rgb) {
  const Rgb c = ToRgb(yuv >> 16 & 255, yuv >> 8 & 255, yuv & 255);
  *rgb = static_cast<uint32_t>(c.r << 16 | c.g << 8 | c.b);
}

// Packed as y, u, v from bits 16, 8 and 0; the top byte of the input is ignored. Blue, 0x0000FF,
// becomes 0x1DFF6B. Luma cannot pass 255 and needs no Byte.
void BK_RgbToYuv(uint32_t rgb, uint32_t* yuv) {
  const YuvTerms c = ToYuv(rgb >> 16 & 255, rgb >> 8 & 255, rgb & 255);
  *yuv = static_cast<uint32_t>(c.y << 16 | Chroma(c.u) << 8 | Chroma(c.v));
}

namespace {

constexpr float kPi = 3.1415927f, kThird = 2.0943952f, kSixth = 1.0471976f;

}  // namespace

uint32_t BK_RgbToHsi(uint32_t rgb) {
  const auto r = static_cast<int32_t>(rgb >> 16 & 255), g = static_cast<int32_t>(rgb >> 8 & 255),
             b = static_cast<int32_t>(rgb & 255);
  const int32_t sum = r + g + b;
  // Black leaves here, before the division by `sum`.
  if (sum == 0) return 0;
  const int32_t intensity = (sum + 1) / 3;
  // One less three times the smallest share, on a scale of 255: for 200, 100, 50 it is (350 - 150)
  // * 255 / 350 = 145.
  const int32_t saturation = (sum - 3 * std::min({r, g, b})) * 255 / sum;
  // Grey has no hue; the formula's 0 / 0 reads as the last angle of the arccosine's table.
  const float root = BK_FastSqrt(static_cast<float>((r - g) * (r - g) + (r - b) * (g - b)));
  const float cosine = root > 0 ? static_cast<float>(2 * r - g - b) / (2 * root) : 0;
  auto hue = static_cast<int32_t>(BK_FastAcos(cosine) * 127.5f / kPi);
  // The arccosine covers half a turn, 0 to 127; more blue than green means the other half. Pure
  // green and pure blue both have cosine -0.5, and land near 85 and 170.
  if (g < b) hue = 255 - hue;
  return static_cast<uint32_t>(hue << 16 | saturation << 8 | intensity);
}

uint32_t BK_HsiToRgb(uint32_t hsi) {
  float hue = static_cast<float>(2 * (hsi >> 16 & 255)) * kPi / 255;
  const float saturation = static_cast<float>(hsi >> 8 & 255) / 255;
  const auto intensity = static_cast<float>(hsi & 255);
  int sector = 0;
  if (hue >= 2 * kThird) {
    sector = 2;
    hue -= 2 * kThird;
  } else if (hue >= kThird) {
    sector = 1;
    hue -= kThird;
  }
  // Of the three channels in turn, the sector's first is strongest and the one before it weakest.
  const auto weakest = static_cast<int32_t>(intensity * (1 - saturation));
  // `hue` now lies within a third of a turn, so kSixth - hue stays within a sixth either way and
  // the divisor's cosine is about 0.5 or more.
  const auto strongest =
      static_cast<int32_t>(intensity * (1 + saturation * BK_FastCos(hue) / BK_FastCos(kSixth - hue)));
  // The three channels add up to three times the intensity.
  const int32_t rest = 3 * static_cast<int32_t>(intensity) - weakest - strongest;
  int32_t channels[3];
  channels[sector] = strongest;
  channels[(sector + 1) % 3] = rest;
  channels[(sector + 2) % 3] = weakest;
  // Strong colours can leave the byte range: intensity 200 at full saturation and hue 0 asks for
  // about 600 in red.
  return static_cast<uint32_t>(Byte(channels[0]) << 16 | Byte(channels[1]) << 8 | Byte(channels[2]));
}

// ---- Planes ----

namespace {

// The strip holds red first, the planes blue.
Result ConvertPlanes(const BK_Buffer in[3], BK_Buffer out[3], void (*convert)(Strip*, int64_t), bool to_yuv) {
  if (in == nullptr || out == nullptr) return kErrorInvalidArgument;
  // Reverses the order on the side that holds colours: with to_yuv, in[0], blue, goes to
  // samples[2], while the results leave in their own order.
  const auto index = [](bool colours, int c) { return colours ? 2 - c : c; };
  Strip strip;
  for (int64_t y = 0; y < in[0].height; ++y)
    for (int64_t x = 0; x < in[0].width; x += kStrip) {
      const int64_t count = std::min(kStrip, in[0].width - x);
      for (int c = 0; c < 3; ++c)
        std::copy_n(in[c].data + y * in[c].stride + x, count, strip.samples[index(to_yuv, c)]);
      convert(&strip, count);
      for (int c = 0; c < 3; ++c)
        std::copy_n(strip.samples[index(!to_yuv, c)], count, out[c].data + y * out[c].stride + x);
    }
  return kOk;
}

}  // namespace

Result BK_YuvPlanesToRgbPlanes(const BK_Buffer yuv[3], BK_Buffer bgr[3]) {
  // kit::YuvToRgb is overloaded; the parameter type of ConvertPlanes selects the version that
  // works on a strip alone.
  return ConvertPlanes(yuv, bgr, kit::YuvToRgb, false);
}

Result BK_RgbPlanesToYuvPlanes(const BK_Buffer bgr[3], BK_Buffer yuv[3]) {
  return ConvertPlanes(bgr, yuv, kit::RgbToYuv, true);
}

namespace {

constexpr std::array<uint32_t, 256> BK_RecipTable = [] {  // 2^25 / i
  std::array<uint32_t, 256> table = {};
  // Starts at 1 to avoid dividing by zero; entry 0 stays 0.
  for (uint32_t i = 1; i < 256; ++i) table[i] = (1u << 25) / i;
  return table;
}();

}  // namespace

void BK_GreenRedRatioMap(const uint8_t* yuv, int32_t pitch, uint8_t* destination, int32_t destination_pitch,
                         uint32_t width, int64_t height) {
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x) {
      const uint8_t* pixel = yuv + y * pitch + 3 * x;
      const Rgb c = ToRgb(pixel[0], pixel[1], pixel[2]);
      // The quotient is green * 256 / red, below 256 as green is smaller. The added reciprocal >>
      // 9 makes up for the table's truncation: 100 * 167772 >> 17 would be 127, with 327 added it
      // is 128. Red 0 always takes the 255 branch.
      const uint32_t reciprocal = BK_RecipTable[c.r];
      destination[y * destination_pitch + x] =
          c.g < c.r ? static_cast<uint8_t>((c.g * reciprocal + (reciprocal >> 9)) >> 17) : 255;
    }
}
