#include "kit/convert.h"

#include <algorithm>
#include <cmath>

#include "kit/resize.h"
#include "kit/support.h"

using namespace kit_test;

namespace {

int32_t Clamp(int64_t v) { return static_cast<int32_t>(std::clamp<int64_t>(v, 0, 255)); }

// The formulas as they are defined, in 64 bits.
uint32_t ToRgb(uint32_t yuv) {
  const int64_t y = yuv >> 16, u = static_cast<int64_t>(yuv >> 8 & 255) - 128,
                v = static_cast<int64_t>(yuv & 255) - 128;
  const int32_t r = Clamp((32768 * y + 45941 * v + 16384) >> 15);
  const int32_t g = Clamp((32768 * y - 11277 * u - 23401 * v + 16384) >> 15);
  const int32_t b = Clamp((32768 * y + 58065 * u + 16384) >> 15);
  return static_cast<uint32_t>(r << 16 | g << 8 | b);
}

struct Yuv {
  int64_t y, u, v;  // chroma before its last rounding
};
Yuv Terms(uint32_t rgb) {
  const int64_t r = rgb >> 16 & 255, g = rgb >> 8 & 255, b = rgb & 255, s = 9798 * r + 19235 * g + 3736 * b;
  return {(s + 16384) >> 15, ((128 * b - (s >> 8)) * 18492) >> 7, ((128 * r - (s >> 8)) * 23372) >> 7};
}
int32_t Chroma(int64_t term) { return Clamp(((term + 16384) >> 15) + 128); }
uint32_t ToYuv(uint32_t rgb) {
  const Yuv c = Terms(rgb);
  return static_cast<uint32_t>(c.y << 16 | Chroma(c.u) << 8 | Chroma(c.v));
}

uint32_t Turned(uint32_t value) { return (value & 255) << 16 | (value & 0xFF00) | value >> 16; }

TEST(KitConvert, KnownColours) {
  const auto yuv = [](uint32_t rgb) {
    uint32_t out;
    BK_RgbToYuv(rgb, &out);
    return out;
  };
  EXPECT_EQ(yuv(0xFF0000), 76u << 16 | 85 << 8 | 255);
  EXPECT_EQ(yuv(0xFFFFFF), 0xFF8080u);
  EXPECT_EQ(yuv(0x0000FF), 29u << 16 | 255 << 8 | 107);
  uint32_t rgb;
  BK_YuvToRgb(0x808080, &rgb);
  EXPECT_EQ(rgb, 0x808080u);
}

// All 2^24 colours there and back.
TEST(KitConvertSlow, EveryColourReturnsWithinOne) {
  constexpr int32_t kSide = 4096;
  OwnedImage colours(nullptr, kKitBgr, kSide, kSide), yuv(nullptr, kKitYuv, kSide, kSide),
      back(nullptr, kKitBgr, kSide, kSide);
  for (uint32_t i = 0; i < 1u << 24; ++i)
    for (int c = 0; c < 3; ++c) colours->buffer[3 * i + c] = static_cast<uint8_t>(i >> (8 * c));
  ASSERT_EQ(BK_ConvertImage(colours.get(), yuv.get()), 0);
  ASSERT_EQ(BK_ConvertImage(yuv.get(), back.get()), 0);
  int32_t most = 0;
  for (int64_t i = 0; i < int64_t{3} << 24; ++i) most = std::max(most, std::abs(colours->buffer[i] - back->buffer[i]));
  EXPECT_LE(most, 1);
}

VECTOR_TEST(KitConvert, ToColours) {
  for (const uint32_t format : kAllFormats) {
    if (format == kKitGrey || format == kKitBgr || format == kKitBgrPlanes) continue;
    for (int run = 0; run < 12; ++run) {
      const int64_t width = Pick(0, 1) ? 600 : 8 * Pick(1, 20), height = 2 * Pick(1, 5);
      Picture from(format, width, height), to(kKitBgr, width, height), expected = to;
      const bool yuv = kit::LayoutOf(format)->yuv;
      expected.Fill([&](int64_t x, int64_t y) { return Turned(yuv ? ToRgb(from.Pixel(x, y)) : from.Pixel(x, y)); });
      ASSERT_EQ(BK_ConvertImage(from.get(), to.get()), 0);
      to.Expect(expected, "to BGR");
    }
  }
}

// Chroma samples are means over the pixels that share them; which mean depends on the format.
VECTOR_TEST(KitConvert, FromColours) {
  for (const uint32_t format : kAllFormats) {
    if (format == kKitBgr || format == kKitBgrPlanes) continue;
    const pixels::Layout& layout = *kit::LayoutOf(format);
    const bool late = format == kKitNv12 || format == kKitNv21 || format == kKitY8U4V4;
    for (int run = 0; run < 12; ++run) {
      const int64_t width = Pick(0, 1) ? 600 : 8 * Pick(1, 20), height = 2 * Pick(1, 5);
      Picture from(kKitBgr, width, height), to(format, width, height), expected = to;
      const auto rgb = [&](int64_t x, int64_t y) { return Turned(from.Pixel(x, y)); };
      expected.Fill([&](int64_t x, int64_t y) -> uint32_t {
        if (!layout.yuv) return rgb(x, y);
        const int64_t w = 1 << layout.chroma_x, h = 1 << layout.chroma_y, n = w * h;
        int64_t u = 0, v = 0;
        for (int64_t i = 0; i < n; ++i) {
          const Yuv c = Terms(rgb(x / w * w + i % w, y / h * h + i / w));
          u += late ? c.u : Chroma(c.u);
          v += late ? c.v : Chroma(c.v);
        }
        const auto mean = [&](int64_t sum) -> int64_t {
          if (!late) return (sum + n / 2) / n;
          return Clamp(
              static_cast<int64_t>(std::floor(static_cast<double>(sum + 16384 * n) / static_cast<double>(32768 * n))) +
              128);
        };
        return static_cast<uint32_t>(ToYuv(rgb(x, y)) >> 16 << 16 | mean(u) << 8 | mean(v));
      });
      ASSERT_EQ(BK_ConvertImage(from.get(), to.get()), 0);
      to.Expect(expected, "from BGR");
    }
  }
}

TEST(KitConvert, RefusesOtherPairs) {
  for (const auto& [from, to] :
       {std::pair<uint32_t, uint32_t>{kKitGrey, kKitBgr}, {kKitYuv, kKitI420}, {kKitBgr, kKitBgrPlanes}}) {
    Picture source(from, 8, 8), destination(to, 8, 8), before = destination;
    EXPECT_EQ(BK_ConvertImage(source.get(), destination.get()), kErrorUnsupportedFormat);
    destination.Expect(before, "refused");
  }
}

// Packed 4:2:2 may grow into its own buffer.
TEST(KitConvert, GrowsInPlace) {
  Picture colours(kKitBgr, 520, 3), separate(kKitBgr, 520, 3);
  BK_Image yuyv = {520, 3, kKitYuyv, 0, {1040}, {}, colours->buffer};
  colours->pitch[0] = 3 * 520;
  ASSERT_EQ(BK_ConvertImage(&yuyv, separate.get()), 0);
  ASSERT_EQ(BK_ConvertImage(&yuyv, colours.get()), 0);
  for (int64_t y = 0; y < 3; ++y)
    for (int64_t x = 0; x < 520; ++x) ASSERT_EQ(colours.Pixel(x, y), separate.Pixel(x, y)) << x << ", " << y;
}

TEST(KitConvert, HueSaturationIntensity) {
  EXPECT_EQ(BK_RgbToHsi(0), 0u);
  EXPECT_EQ(BK_RgbToHsi(0x808080), 63u << 16 | 128);
  for (int run = 0; run < 20000; ++run) {
    const auto rgb = static_cast<uint32_t>(Pick(0, 0xFFFFFF));
    const uint32_t back = BK_HsiToRgb(BK_RgbToHsi(rgb));
    int32_t most = 0, least = 255;
    for (int shift : {0, 8, 16}) {
      most = std::max(most, static_cast<int32_t>(rgb >> shift & 255));
      least = std::min(least, static_cast<int32_t>(rgb >> shift & 255));
    }
    if (most - least < 40) continue;  // the hue of near-greys is coarse
    for (int shift : {0, 8, 16})
      EXPECT_NEAR(static_cast<int32_t>(rgb >> shift & 255), static_cast<int32_t>(back >> shift & 255), 20)
          << std::hex << rgb;
  }
}

TEST(KitConvert, GreenRedRatio) {
  Picture colours(kKitBgr, 2, 1), yuv(kKitYuv, 2, 1);
  colours.Fill([](int64_t x, int64_t) { return x == 0 ? 0x3264C8u : 0x3296C8u - 0x64u; });
  ASSERT_EQ(BK_ConvertImage(colours.get(), yuv.get()), 0);
  uint8_t ratio[2];
  BK_GreenRedRatioMap(yuv->buffer, yuv->pitch[0], ratio, 2, 2, 1);
  EXPECT_NEAR(ratio[0], 128, 1);
  EXPECT_EQ(ratio[1], 255);
}

// Frames into three bytes a pixel and back.
VECTOR_TEST(KitConvert, FramesAsYuvAndBack) {
  for (const uint32_t format :
       {kKitNv21, kKitNv12, kKitYuyv, kKitI420, kKitNv16, kKitUyvy, kKitI422, kKitYvyuTurned, kKitI444}) {
    for (int run = 0; run < 8; ++run) {
      const int64_t width = Pick(0, 1) ? 600 : 2 * Pick(1, 70), height = 2 * Pick(1, 5);
      Picture frame(format, width, height), yuv(kKitYuv, width, height), expected = yuv;
      expected.Fill([&](int64_t x, int64_t y) { return frame.Pixel(x, y); });
      BK_DownscaleImage(frame.get(), yuv.get(), 1, 1);
      yuv.Expect(expected, "frame to YUV");
      Picture changed(kKitYuv, width, height), back = frame, pixel_by_pixel = frame;
      pixel_by_pixel.Fill([&](int64_t x, int64_t y) { return changed.Pixel(x, y); });
      BK_DownscaleImage(changed.get(), back.get(), 1, 1);
      back.Expect(pixel_by_pixel, "YUV to frame");
    }
  }
}

}  // namespace
