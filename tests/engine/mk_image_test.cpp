#include <gtest/gtest.h>

#include <algorithm>

#include "engine/draw.h"
#include "kit/layout.h"

namespace {

constexpr uint32_t kGrey = 0x10100011, kI420 = 0x50200013, kNv12 = 0x51200013, kBgr = 0x700013;

struct Owned {
  Owned(uint32_t format, int32_t width, int32_t height) {
    EXPECT_EQ(Nimbrel_AllocMkImage(nullptr, &image, format, width, height), 0) << std::hex << format;
    EXPECT_EQ(Nimbrel_FillMkImage(&image, 0), 0);
  }
  ~Owned() { Nimbrel_FreeMkImage(nullptr, &image); }
  MkImage* operator&() { return &image; }
  int64_t Set() const {
    int64_t count = 0;
    for (int y = 0; y < image.height; ++y)
      for (int x = 0; x < image.width; ++x) count += Nimbrel_GetMkPixel(&image, x, y) >> 16 == 200;
    return count;
  }
  MkImage image;
};

TEST(MkImage, PixelsSurviveCopiesViewsAndResizes) {
  for (const uint32_t format : {kGrey, kI420, kNv12, kBgr, 0x52200013u, 0x36200013u, 0x30200013u, 0x10200013u,
                                0x21200013u, 0x22200013u, 0x25200013u, 0x200013u, 0x600013u}) {
    SCOPED_TRACE(testing::Message() << std::hex << format);
    Owned one(format, 16, 8), two(format, 16, 8), half(format, 8, 4), large(format, 32, 16);
    const uint32_t value = format == kGrey ? 0xC88080 : 0xC86432;
    for (int y = 4; y < 8; ++y)
      for (int x = 6; x < 10; ++x) Nimbrel_SetMkPixel(&one, x, y, value);
    EXPECT_EQ(Nimbrel_GetMkPixel(&one, 7, 5), value);
    EXPECT_EQ(one.Set(), 16);
    EXPECT_EQ(Nimbrel_CopyMkImageRect(&one, 6, 4, &two, 12, 6, 8, 8), 0);  // the rest lies outside
    EXPECT_EQ(Nimbrel_GetMkPixel(&two, 13, 7), value);
    EXPECT_EQ(two.Set(), 8);
    MkImage view = one.image;
    EXPECT_EQ(Nimbrel_OffsetMkImage(&view, 6, 4), 0);
    EXPECT_EQ(Nimbrel_GetMkPixel(&view, 0, 0), value);
    Nimbrel_ResizeMkImage(&one, &half, 0);
    EXPECT_EQ(half.Set(), 4);
    Nimbrel_ResizeMkImage(&one, &large, 0);
    EXPECT_EQ(Nimbrel_GetMkPixel(&large, 15, 11), value);
    EXPECT_EQ(Nimbrel_GetMkPixel(&one, 16, 0), 0u);
    EXPECT_EQ(Nimbrel_GetMkPixel(&one, 0, -1), 0u);
  }
  Owned one(kI420, 8, 8), other(kNv12, 8, 8);
  EXPECT_EQ(Nimbrel_CopyMkImage(&one, &other), kErrorUnsupportedFormat);
  MkImage none;
  EXPECT_EQ(Nimbrel_AllocMkImage(nullptr, &none, 0x7F00013, 8, 8), kErrorUnsupportedFormat);
}

TEST(MkImage, EnlargesPixelByPixel) {
  Owned pair(kBgr, 2, 1), row(kBgr, 5, 1);
  Nimbrel_SetMkPixel(&pair, 1, 0, 0xC80064);
  Nimbrel_ResizeMkImage(&pair, &row, 0);
  constexpr uint32_t kExpected[] = {0, 0x640032, 0xC80064, 0xC80064, 0xC80064};
  for (int x = 0; x < 5; ++x) EXPECT_EQ(Nimbrel_GetMkPixel(&row, x, 0), kExpected[x]) << x;
}

TEST(MkImage, Drawing) {
  Owned image(kGrey, 12, 12);
  const int32_t box[4] = {2, 2, 5, 5}, from[2] = {0, 0}, to[2] = {11, 5}, outside[2] = {12, 5}, centre[2] = {6, 6};
  Nimbrel_DrawRect(&image, box, 0xC80000, 0);
  EXPECT_EQ(image.Set(), 8);
  EXPECT_EQ(Nimbrel_GetMkPixel(&image, 3, 3), 0x8080u);
  EXPECT_EQ(Nimbrel_FillMkImage(&image, 0), 0);
  EXPECT_EQ(Nimbrel_DrawLine(&image, from, outside, 0xC80000, 0), kErrorBadPoint);
  EXPECT_EQ(image.Set(), 0);
  EXPECT_EQ(Nimbrel_DrawLine(&image, to, from, 0xC80000, 0), 0);
  EXPECT_EQ(image.Set(), 12);
  EXPECT_EQ(Nimbrel_GetMkPixel(&image, 11, 5), 0xC88080u);
  EXPECT_EQ(Nimbrel_FillMkImage(&image, 0), 0);
  Nimbrel_DrawDisc(&image, centre, 0xC80000, 2);
  EXPECT_EQ(image.Set(), 9);
  EXPECT_EQ(Nimbrel_FillMkImage(&image, 0), 0);
  const int64_t ellipse[5] = {6, 6, 5, 3, 90};
  Nimbrel_DrawEllipse(&image, ellipse, 0xC80000);
  EXPECT_EQ(Nimbrel_GetMkPixel(&image, 6, 1), 0xC88080u);
  EXPECT_EQ(Nimbrel_GetMkPixel(&image, 3, 6), 0xC88080u);
  EXPECT_EQ(Nimbrel_GetMkPixel(&image, 6, 6), 0x8080u);
}

TEST(MkImage, ResizesPlanes) {
  const uint8_t source[16] = {0, 4, 10, 10, 8, 12, 10, 10, 1, 1, 200, 0, 1, 1, 0, 0};
  struct Case {
    uint32_t mode;
    uint8_t expected[4];
  };
  for (const Case& c : {Case{0, {0, 10, 1, 200}}, {1, {12, 10, 1, 100}}, {3, {6, 10, 1, 50}}, {2, {9, 9, 9, 9}}}) {
    uint8_t out[4] = {9, 9, 9, 9};
    Nimbrel_ResizePlane(source, 4, 4, 4, out, 2, 2, 2, c.mode);
    EXPECT_TRUE(std::equal(out, out + 4, c.expected)) << c.mode;
  }
  uint8_t large[16] = {};
  Nimbrel_ResizePlane(source, 4, 2, 2, large, 4, 4, 4, 1);
  EXPECT_EQ(large[15], 0);
  Nimbrel_ResizePlane(source, 4, 2, 2, large, 4, 4, 4, 0);
  EXPECT_EQ(large[15], 12);
}

}  // namespace
