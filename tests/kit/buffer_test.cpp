#include "kit/buffer.h"

#include <algorithm>

#include "kit/support.h"

using namespace kit_test;

namespace {

TEST(KitBuffer, FloatsAndBack) {
  uint8_t bytes[256], back[256];
  float floats[256];
  for (int i = 0; i < 256; ++i) bytes[i] = static_cast<uint8_t>(i);
  const BK_Buffer from = {bytes, kit::kU8, 256, 1, 256};
  BK_Buffer middle = {reinterpret_cast<uint8_t*>(floats), kit::kF32, 256, 1, 256}, to = {back, kit::kU8, 256, 1, 256};
  ASSERT_EQ(BK_ConvertBufferU8F32(&from, &middle), 0);
  ASSERT_EQ(BK_ConvertBufferU8F32(&middle, &to), 0);
  EXPECT_TRUE(std::equal(bytes, bytes + 256, back));
  floats[0] = 1.2f, floats[1] = -0.5f;
  ASSERT_EQ(BK_ConvertBufferU8F32(&middle, &to), 0);
  EXPECT_EQ(back[0], 50);
  EXPECT_EQ(back[1], 0);
}

TEST(KitBuffer, Blends) {
  Bytes a(30, 4), mask(30, 4), b(30, 4), out(30, 4), expected(30, 4);
  expected.Fill([&](int64_t x, int64_t y) {
    const int m = mask.At(x, y);
    return ((256 - m) * b.At(x, y) + m * a.At(x, y) + 128) >> 8;
  });
  const BK_Buffer one = a.Buffer(), other = b.Buffer();
  const BK_Plane weights = mask.Plane();
  BK_Buffer to = out.Buffer();
  ASSERT_EQ(BK_BlendBuffersByMask(&one, &weights, &other, &to), 0);
  out.Expect(expected, "blend");
}

// Black and white stay; between them every sample follows the curve of the pixel's brightest one.
VECTOR_TEST(KitBuffer, Lightens) {
  for (const uint32_t format : {kKitBgr, kKitGrey})
    for (int run = 0; run < 20; ++run) {
      Picture picture(format, Pick(0, 1) ? 600 : PickSide(), 4), expected = picture;
      Bytes mask(picture->width, picture->height);
      const BK_Plane weights = mask.Plane();
      const int64_t strength = Pick(1, 110), k = std::min<int64_t>(256, 256 * strength / 100);
      const bool masked = run % 2 == 1;
      expected.Fill([&](int64_t x, int64_t y) {
        const uint32_t pixel = picture.Pixel(x, y);
        uint32_t most = 0, out = 0;
        for (const int shift : {0, 8, 16}) most = std::max(most, pixel >> shift & 255);
        const uint32_t t = 255 - most;
        for (const int shift : {0, 8, 16}) {
          const uint32_t v = pixel >> shift & 255, weight = static_cast<uint32_t>(masked ? k * mask.At(x, y) >> 8 : k);
          const uint32_t light = 255 - (255 - v) * (255 - (v * t >> 8)) / 255;
          out |= ((v * (256 - weight) + light * weight + 128) >> 8) << shift;
        }
        return out;
      });
      ASSERT_EQ(BK_BrightenByCurve(nullptr, masked ? &weights : nullptr, picture.get(), strength), 0);
      picture.Expect(expected, "lightened");
    }
  Picture frame(kKitNv21, 8, 4);
  frame.Fill([](int64_t, int64_t) { return 100 << 16 | 0x8080; });
  ASSERT_EQ(BK_BrightenByCurve(nullptr, nullptr, frame.get(), 100), 0);
  EXPECT_GT(frame.Pixel(3, 1) >> 16, 120u);
}

TEST(KitBuffer, LumaOutAndIn) {
  for (const uint32_t format : {kKitGrey, kKitYuv, kKitYuyv, kKitI420, kKitNv12, kKitNv21}) {
    Picture picture(format, 10, 6), expected = picture;
    Bytes own(10, 6);
    BK_Image grey = own.Grey();
    ASSERT_EQ(BK_ExchangeLuma(picture.get(), &grey, 0, nullptr), 0);
    for (int64_t y = 0; y < 6; ++y)
      for (int64_t x = 0; x < 10; ++x)
        ASSERT_EQ(BK_GetPixel(&grey, x, y), picture.Pixel(x, y) & 0xFF0000) << x << ", " << y;
    Bytes changed(10, 6);
    BK_Image source = changed.Grey();
    const kit::Margins margins = {3, 3, 1, 2};
    for (int64_t y = 1; y < 4; ++y)
      for (int64_t x = 0; x < 10; ++x)
        BK_SetPixel(expected.get(), x, y,
                    static_cast<uint32_t>(changed.At(x, y) << 16) | (picture.Pixel(x, y) & 0xFFFF));
    ASSERT_EQ(BK_ExchangeLuma(picture.get(), &source, 1, &margins), 0);
    picture.Expect(expected, "luma");
  }
  Picture picture(kKitYuv, 10, 6);
  Bytes small(9, 6);
  BK_Image grey = small.Grey();
  EXPECT_EQ(BK_ExchangeLuma(picture.get(), &grey, 0, nullptr), kErrorInvalidArgument);
  EXPECT_EQ(BK_ExchangeLuma(picture.get(), &grey, 1, nullptr), kErrorInvalidArgument);
}

TEST(KitBuffer, ChromaOutAndIn) {
  for (const uint32_t format : {kKitYuyv, kKitI420, kKitNv12, kKitNv21}) {
    const bool packed = format == kKitYuyv;
    Picture picture(format, 12, 8);
    Bytes u(6, 4), v(6, 4);
    BK_Buffer planes[] = {u.Buffer(), v.Buffer()};
    ASSERT_EQ(BK_ExchangeChroma(picture.get(), &planes[0], &planes[1], 0, nullptr), 0);
    for (int64_t y = 0; y < 4; ++y)
      for (int64_t x = 0; x < 6; ++x) {
        const uint32_t upper = picture.Pixel(2 * x, 2 * y), lower = picture.Pixel(2 * x, 2 * y + 1);
        const auto mean = [&](int shift) { return ((upper >> shift & 255) + (lower >> shift & 255) + 1) >> 1; };
        ASSERT_EQ(u.At(x, y), packed ? mean(8) : upper >> 8 & 255) << x << ", " << y;
        ASSERT_EQ(v.At(x, y), packed ? mean(0) : upper & 255) << x << ", " << y;
      }
    const Picture before = picture;
    Bytes new_u(6, 4), new_v(6, 4);
    planes[0] = new_u.Buffer(), planes[1] = new_v.Buffer();
    const kit::Margins margins = {2, 4, 0, 2};
    ASSERT_EQ(BK_ExchangeChroma(picture.get(), &planes[0], &planes[1], 1, &margins), 0);
    for (int64_t y = 0; y < 8; ++y)
      for (int64_t x = 0; x < 12; ++x) {
        const bool inside = x >= 2 && x < 8 && y < 6;
        const uint32_t chroma = inside ? static_cast<uint32_t>(new_u.At(x / 2, y / 2) << 8 | new_v.At(x / 2, y / 2))
                                       : before.Pixel(x, y) & 0xFFFF;
        ASSERT_EQ(picture.Pixel(x, y), (before.Pixel(x, y) & 0xFF0000) | chroma) << x << " " << y;
      }
  }
}

TEST(KitBuffer, SplitsChannels) {
  Picture picture(kKitBgr, 37, 3);
  Bytes b(37, 3), g(37, 3), r(37, 3);
  BK_Buffer first = b.Buffer(), second = g.Buffer(), third = r.Buffer();
  ASSERT_EQ(BK_SplitChannels(picture.get(), &first, &second, &third), 0);
  for (int64_t x = 0; x < 37; ++x)
    EXPECT_EQ(picture.Pixel(x, 2), static_cast<uint32_t>(b.At(x, 2) << 16 | g.At(x, 2) << 8 | r.At(x, 2)));
}

}  // namespace
