/*
 * Turns pixels into three bytes of hue, saturation and lightness, in that order, with integer
 * arithmetic. CVT_BgrToHls converts one pixel, and the other routines feed it. The image routines
 * hand EachPixel a function that fetches the colour at a position, and EachPixel does the checks
 * and walks the rows. In the conversion, divisions are replaced by products with a table of
 * reciprocals.
 */
#include "imgconv/extras/hls.h"

#include <algorithm>
#include <array>

#include "imgconv/colour.h"
#include "platform/result.h"
#include "platform/saturate.h"

namespace {

using imgconv::Rgb;

// 65536 / n.
constexpr std::array<uint16_t, 256> CVT_ReciprocalTable = [] {
  // 65536 does not fit 16 bits, so entry 1 is 65535. Entry 0 is only a filler: CVT_BgrToHls
  // returns before the lookups when d is 0, and s is at least 1 after that.
  std::array<uint16_t, 256> table{65535, 65535};
  for (int n = 2; n < 256; ++n) table[n] = static_cast<uint16_t>(65536 / n);
  return table;
}();

// `pixel(x, y)` gives a colour.
template <typename Pixel>
int32_t EachPixel(bool complete, uint32_t width, uint32_t height, uint8_t* destination, int64_t pitch, Pixel pixel) {
  // `complete` carries the caller's own null tests, so nulls are reported before sizes.
  if (!complete || destination == nullptr) return kErrorGeneral;
  if (width < 3 || height < 3) return kErrorInvalidArgument;
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x) {
      const Rgb c = pixel(x, y);
      CVT_BgrToHls(static_cast<uint8_t>(c.b), static_cast<uint8_t>(c.g), static_cast<uint8_t>(c.r),
                   destination + y * pitch + 3 * x);
    }
  return kOk;
}

// Upper five bits, green, lower five bits.
Rgb Fields(const uint16_t* source, int64_t pitch, int64_t x, int64_t y) {
  const uint8_t* bytes = reinterpret_cast<const uint8_t*>(source) + y * pitch + 2 * x;
  // Put together from bytes, low one first, so neither the host's byte order nor an odd pitch
  // matters.
  const int word = bytes[0] | bytes[1] << 8;
  return {word >> 11 << 3, (word >> 5 & 63) << 2, (word & 31) << 3};
}

}  // namespace

void CVT_BgrToHls(uint8_t b, uint8_t g, uint8_t r, uint8_t* out) {
  const int most = std::max({r, g, b}), least = std::min({r, g, b}), sum = most + least, d = most - least;
  const int lightness = (sum + 1) >> 1;
  out[2] = static_cast<uint8_t>(lightness);
  if (d == 0) {
    out[0] = 170;
    out[1] = 0;
    return;
  }
  // s stays within the table: below a lightness of 128 sum is at most 254, and from 128 on it is
  // at least 255.
  const int s = lightness < 128 ? sum : 510 - sum;
  const uint32_t saturation = (static_cast<uint32_t>(d * 255 + (s >> 1)) * CVT_ReciprocalTable[s]) >> 16;
  out[1] = static_cast<uint8_t>(std::min(saturation, 255u));
  // Ties go to green, but blue against red to red.
  const bool blue = b > r && b > g, red = !blue && r > g && r >= b;
  // Hue starts at the base of the strongest channel and moves by up to 42 either way with the
  // difference of the other two. For r = 255, g = 128 and b = 0 the base is 0, turn is -128 and
  // the shifted product is -21, so the hue is 21.
  const int base = blue ? 170 : red ? 0 : 85, turn = blue ? g - r : red ? b - g : r - b;
  out[0] = Byte(base - (((d >> 1) + 42 * turn) * CVT_ReciprocalTable[d] >> 16));
}

void CVT_BgrToHls8(const uint8_t* bgr, uint8_t* out) {
  // Works in place too, as a pixel's three bytes are passed by value before its output is written.
  for (int i = 0; i < 8; ++i) CVT_BgrToHls(bgr[3 * i], bgr[3 * i + 1], bgr[3 * i + 2], out + 3 * i);
}

void CVT_ChannelsToHls8(uint8_t* out, const uint8_t b[8], const uint8_t g[8], const uint8_t r[8]) {
  for (int i = 0; i < 8; ++i) CVT_BgrToHls(b[i], g[i], r[i], out + 3 * i);
}

// Height comes before width here and in the 565 routines, but after it in CVT_Yuv420ToHls.
int32_t CVT_BgrImageToHls(const uint8_t* source, uint8_t* destination, uint32_t height, uint32_t width,
                          uint32_t source_pitch, uint32_t destination_pitch) {
  return EachPixel(source != nullptr, width, height, destination, destination_pitch, [=](int64_t x, int64_t y) {
    return imgconv::LoadPixel<imgconv::Order::kBgr>(source + y * source_pitch + 3 * x);
  });
}

int32_t CVT_Rgb565ToHls(const uint16_t* source, uint8_t* destination, uint32_t height, uint32_t width,
                        uint32_t source_pitch, uint32_t destination_pitch) {
  return EachPixel(source != nullptr, width, height, destination, destination_pitch,
                   [=](int64_t x, int64_t y) { return Fields(source, source_pitch, x, y); });
}

int32_t CVT_Bgr565ToHls(const uint16_t* source, uint8_t* destination, uint32_t height, uint32_t width,
                        uint32_t source_pitch, uint32_t destination_pitch) {
  return EachPixel(source != nullptr, width, height, destination, destination_pitch, [=](int64_t x, int64_t y) {
    // Fields calls the upper bits red; here they hold blue, so the two ends trade places.
    const Rgb fields = Fields(source, source_pitch, x, y);
    return Rgb{fields.b, fields.g, fields.r};
  });
}

int32_t CVT_Yuv420ToHls(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint32_t width, uint32_t height,
                        uint8_t* destination, uint32_t y_pitch, uint32_t chroma_pitch, uint32_t destination_pitch) {
  const bool complete = y != nullptr && u != nullptr && v != nullptr;
  // height / 2 - 1 and width / 2 - 1 are unsigned and would wrap for a side below 2; EachPixel
  // refuses such sizes before it calls this.
  return EachPixel(complete, width, height, destination, destination_pitch, [=](int64_t column, int64_t row) {
    // An odd last column or row shares the chroma beside it.
    const int64_t at =
        std::min<int64_t>(row / 2, height / 2 - 1) * chroma_pitch + std::min<int64_t>(column / 2, width / 2 - 1);
    // 16384 stands for 1 and 8192 for a half, so 22987 is about 1.403. With y = 100 and v = 178,
    // red is (1638400 + 8192 + 1149350) >> 14 = 170.
    const int luma = 16384 * y[row * y_pitch + column] + 8192, blue = u[at] - 128, red = v[at] - 128;
    return Rgb{Byte((luma + 22987 * red) >> 14), Byte((luma - 5636 * blue - 11698 * red) >> 14),
               Byte((luma + 29049 * blue) >> 14)};
  });
}
