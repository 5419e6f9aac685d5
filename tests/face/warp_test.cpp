#include "face/tracking/warp.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "tests/imgconv/targets.h"

namespace {

// The crop pixel by pixel, in whole numbers; -1 outside.
int Plain(const pixels::View& picture, const face::Map& map, int64_t u, int64_t v) {
  const auto fixed = [](double value) { return static_cast<int64_t>(value * 65536); };
  const int64_t a = fixed(map.m[0]), b = fixed(map.m[1]);
  const int64_t x = fixed(map.m[2]) + a * u + b * v, y = fixed(map.m[5]) - b * u + a * v;
  const double scale = std::hypot(map.m[0], map.m[1]);
  const int32_t n = scale > 5.5 ? 5 : scale > 3 ? 3 : 1;
  const int64_t left = (x >> 16) - n / 2, top = (y >> 16) - n / 2;
  if (left < 0 || top < 0 || left + n / 2 * 2 > picture.width - 2 || top + n / 2 * 2 > picture.height - 2) return -1;
  const auto samples = picture.Parts();
  const auto grey = [&](int64_t px, int64_t py) {
    const auto part = [&](int i) {
      return samples[static_cast<size_t>(i)].at(static_cast<int32_t>(px), static_cast<int32_t>(py));
    };
    return face::KindOf(picture) != face::PixelKind::kBgr ? part(0)
                                                          : (306 * part(2) + 601 * part(1) + 117 * part(0)) >> 10;
  };
  const int64_t wx = (65536 - (x & 65535)) >> 6, wy = (65536 - (y & 65535)) >> 6;
  int64_t sum = 0;
  for (int64_t py = top; py < top + n; ++py)
    for (int64_t px = left; px < left + n; ++px)
      sum += ((grey(px, py) * wx + grey(px + 1, py) * (1024 - wx)) * wy +
              (grey(px, py + 1) * wx + grey(px + 1, py + 1) * (1024 - wx)) * (1024 - wy)) >>
             20;
  return static_cast<int>(sum / (n * n));
}

TEST(FaceCrop, EqualsThePlainFormula) {
  std::mt19937 random(3);
  std::vector<uint8_t> pixels(700 * 4 * 500);
  for (uint8_t& byte : pixels) byte = static_cast<uint8_t>(random());
  ImageDesc desc{};
  desc.width = 700;
  desc.height = 500;
  desc.plane[0] = pixels.data();
  desc.pitch[0] = 2800;
  std::vector<uint8_t> crop(100 * 100), mask(100 * 100);
  test::ForEachTarget([&] {
    for (const uint32_t format : {0x701, 0x501, 0x204, 0x302}) {
      desc.format = format;
      const pixels::View picture = face::LookAt(desc);
      for (const double scale : {0.4, 2.9, 4.0, 7.0}) {
        for (const double angle : {0.0, 0.7, 1.5707963, 3.5}) {
          const double a = scale * std::cos(angle), b = scale * std::sin(angle);
          const face::Map map = {{a, b, 350 - 50 * (a + b), -b, a, 250 - 50 * (a - b)}};
          LT_WarpGrey(crop.data(), 100, picture, map, mask.data());
          for (int i = 0; i < 100 * 100; ++i) {
            const int expected = Plain(picture, map, i % 100, i / 100);
            ASSERT_EQ(std::max(expected, 0), crop[static_cast<size_t>(i)])
                << std::hex << format << std::dec << " scale " << scale << " angle " << angle << " pixel " << i;
            ASSERT_EQ(expected >= 0 ? 250 : 0, mask[static_cast<size_t>(i)]);
          }
        }
      }
    }
  });
}

TEST(FaceCrop, FarPicturesAndColumns) {
  // Beyond column 32,767, and crops that lie nowhere.
  std::vector<uint8_t> pixels(40000 * 50);
  for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i % 40000 / 200);
  ImageDesc desc{};
  desc.format = BELVISTA_GREY;
  desc.width = desc.pitch[0] = 40000;
  desc.height = 50;
  desc.plane[0] = pixels.data();
  uint8_t crop[32 * 32];
  const auto warp = [&](double scale, double x, double y) {
    LT_WarpGrey(crop, 32, face::LookAt(desc), {{scale, 0, x, 0, scale, y}});
    return crop[16 * 32 + 16];
  };
  EXPECT_EQ(180, warp(1, 36010, 5));
  for (const double far : {-1e5, 1e8, 1e12, std::nan(""), static_cast<double>(-INFINITY)})
    EXPECT_EQ(0, warp(1, far, 5));
  EXPECT_EQ(0, warp(1e9, 0, 0));
}

TEST(FaceCrop, DarkOnesAreBrightened) {
  std::vector<uint8_t> crop(800, 69);
  EXPECT_TRUE(LT_IsDark(crop.data(), 800));
  face::Brighten(crop.data(), 800);
  EXPECT_EQ(195, crop[0]);  // 46 ln 70
  EXPECT_FALSE(LT_IsDark(crop.data(), 800));
}

}  // namespace
