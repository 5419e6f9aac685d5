/*
 * Checks how the kit lays out, allocates, reads, copies and views pictures in its various formats.
 * Allocation is compared with pitches and offsets worked out by hand. Pixels are read back as one
 * packed number, luma or red on top, which makes formats with different layouts comparable.
 */
#include "kit/image.h"

#include "kit/layout.h"
#include "kit/support.h"

using namespace kit_test;

namespace {

struct Allocation {
  uint32_t format;
  int32_t width, height, pitch, second, third;  // where planes 1 and 2 start; 0: there is none
};

TEST(KitImage, AllocatesAligned) {
  // For I420 at 6 x 4 the rows are padded to 8 bytes, so luma takes 8 * 4 = 32 and the second
  // plane starts there. Its two rows of 4 bytes put the third plane at 40.
  for (const Allocation& a : {Allocation{kKitI420, 6, 4, 8, 32, 40},
                              {kKitNv12, 6, 4, 8, 32, 0},
                              {kKitNv12, 5, 64, 8, 512, 0},
                              {kKitBgr, 5, 2, 16, 0, 0},
                              {kKitRgb565, 3, 2, 8, 0, 0},
                              {kKitUyvy, 3, 2, 8, 0, 0},
                              {kKitI444, 5, 3, 8, 24, 48}}) {
    OwnedImage image(nullptr, a.format, a.width, a.height);
    ASSERT_TRUE(image);
    EXPECT_EQ(image->pitch[0], a.pitch);
    EXPECT_EQ(image->plane[1] != nullptr ? image->plane[1] - image->buffer : 0, a.second);
    EXPECT_EQ(image->plane[2] != nullptr ? image->plane[2] - image->buffer : 0, a.third);
    BK_SetPixel(image.get(), (a.width & ~1) - 1, a.height - 1, 0);  // for the sanitiser: is there room?
  }
}

TEST(KitImage, RefusesWhatCannotBe) {
  BK_Image image;
  EXPECT_EQ(BK_AllocImage(nullptr, &image, 0x5000013, 8, 8), kErrorUnsupportedFormat);
  // 30000 * 30000 * 3 bytes is 2.7 billion, beyond a signed 32-bit size.
  EXPECT_EQ(BK_AllocImage(nullptr, &image, kKitBgr, 30000, 30000), kErrorNoMemory);
  EXPECT_EQ(BK_AllocImage(nullptr, &image, kKitBgr, -1, 5), kErrorNoMemory);
  // The image was declared without a value, so the null has to come from the refused calls.
  EXPECT_EQ(image.buffer, nullptr);
  BK_Plane plane;
  EXPECT_EQ(BK_PlaneAlloc(nullptr, &plane, 1 << 20, 1 << 20), kErrorNoMemory);
  BK_Buffer buffer = {};
  // Four bytes for each of 2^30 elements make 2^32, which would wrap to 0 in 32 bits.
  EXPECT_EQ(BK_AllocBuffer(nullptr, &buffer, kit::kF32, 1 << 15, 1 << 15), kErrorNoMemory);
  EXPECT_EQ(BK_AllocBuffer(nullptr, &buffer, kit::kU8, 5, -1), kErrorNoMemory);
  // Faces are often cut down to nothing.
  const int64_t blocks = platform::LiveHeapBlocks();
  {
    // An empty plane counts as a success, not a failure. The inner scope ends its life before the
    // heap blocks are counted again.
    OwnedPlane empty(nullptr, 0, 7);
    EXPECT_TRUE(empty);
  }
  EXPECT_EQ(platform::LiveHeapBlocks(), blocks);
}

// Every format's components, against where they are said to lie.
TEST(KitImage, PixelsLieWhereTheFormatSays) {
  for (const uint32_t format : kAllFormats) {
    Picture picture(format, 16, 8);
    picture.Fill([](int64_t x, int64_t y) {
      // The lower two components change only every second column and row, so formats that share
      // chroma between neighbours lose nothing.
      return static_cast<uint32_t>((10 * y + x) << 16 | (x / 2 + 90) << 8 | (y / 2 + 40));
    });
    const bool grey = format == kKitGrey, narrow = format == kKitRgb565;
    const uint32_t expected = (10 * 5 + 6) << 16 | 93 << 8 | 42;
    // Grey keeps only the top component, and RGB565 keeps the upper 5, 6 and 5 bits.
    EXPECT_EQ(picture.Pixel(6, 5), expected & (grey ? 0xFF0000 : narrow ? 0xF8FCF8 : 0xFFFFFF)) << std::hex << format;
  }
  uint8_t yuyv[] = {1, 2, 3, 4}, turned[] = {1, 2, 3, 4}, bgr[] = {1, 2, 3};
  const auto pixel = [](uint32_t format, uint8_t* bytes, int64_t x) {
    // Packed images carry only a buffer here, while the NV21 one below carries only plane
    // pointers; the pixel reader has to cope with both.
    BK_Image image = {2, 1, format, 0, {4}, {}, bytes};
    return BK_GetPixel(&image, x, 0);
  };
  EXPECT_EQ(pixel(kKitYuyv, yuyv, 1), 0x030204u);
  EXPECT_EQ(pixel(kKitYvyuTurned, turned, 0), 0x030402u);
  EXPECT_EQ(pixel(kKitBgr, bgr, 0), 0x010203u);
  EXPECT_EQ(pixel(0x3000013, bgr, 0), 0u);
  uint8_t luma[] = {9, 9}, vu[] = {7, 8};
  BK_Image nv21 = {2, 1, kKitNv21, 0, {2, 2}, {luma, vu}, nullptr};
  // Without a chroma row the two lower components read as the neutral 0x80.
  EXPECT_EQ(BK_GetPixel(&nv21, 1, 0), 0x098080u);  // one row: no chroma at all
  nv21.height = 2;
  EXPECT_EQ(BK_GetPixel(&nv21, 1, 0), 0x090807u);
}

// The last odd column and row share the chroma before them.
TEST(KitImage, OddSidesUseTheLastChroma) {
  for (const uint32_t format : {kKitI420, kKitNv21, kKitNv16, kKitI422, kKitYuyv}) {
    Picture picture(format, 5, 5);
    // With five columns only two chroma columns exist, so column 4 shares with column 3. Formats
    // that halve the rows also fall back to row 3; the others have chroma for row 4.
    EXPECT_EQ(picture.Pixel(4, 4) & 0xFFFF,
              picture.Pixel(3, format == kKitI420 || format == kKitNv21 ? 3 : 4) & 0xFFFF);
    uint8_t row[5];
    pixels::LoadRow(kit::PixelsOf(*picture.get()), 2, 0, 4, 1, 5, row);
    for (int64_t x = 0; x < 5; ++x) EXPECT_EQ(row[x], picture.Pixel(x, 4) & 255);
  }
}

TEST(KitImage, CopiesAndShiftsViews) {
  for (const uint32_t format : kAllFormats) {
    Picture from(format, 24, 12), to(format, 24, 12);
    ASSERT_EQ(BK_CopyImage(from.get(), to.get()), 0);
    to.Expect(from, "copy");
    BK_Image view = *from.get();
    BK_OffsetImage(&view, 8, 4);
    // Pixel (3, 1) of the shifted view is (3 + 8, 1 + 4) of the picture. The even shift keeps
    // chroma pairs together.
    EXPECT_EQ(BK_GetPixel(&view, 3, 1), from.Pixel(11, 5)) << std::hex << format;
  }
  // Equal sizes are not enough: a copy does not convert between formats.
  Picture a(kKitNv12, 4, 4), b(kKitNv21, 4, 4);
  EXPECT_EQ(BK_CopyImage(a.get(), b.get()), kErrorUnsupportedFormat);
}

TEST(KitImage, ViewsOfBuffersAndPlanes) {
  Bytes bytes(9, 6);
  BK_Buffer buffer = bytes.Buffer();
  EXPECT_EQ(BK_BufferViewAt(&buffer, 2, 3).data, &bytes.At(2, 3));
  // The second point is an exclusive corner, and the rect is cut to the buffer: columns -3 to 20
  // become 0 to 9, and rows 2 to 5 give a height of 3.
  const BK_Buffer part = BK_BufferViewRect(&buffer, {-3, 2}, {20, 5});
  EXPECT_EQ(part.data, &bytes.At(0, 2));
  EXPECT_EQ(part.width, 9);
  EXPECT_EQ(part.height, 3);
  BK_Buffer wide = buffer;
  wide.code = kit::kF32;
  // One column of 32-bit floats is 4 bytes further on. Such a buffer has no byte plane, so the
  // conversion gives a null pointer.
  EXPECT_EQ(BK_BufferViewAt(&wide, 1, 0).data, bytes.data() + 4);
  EXPECT_EQ(BK_BufferToPlane(&wide).data, nullptr);
  Picture frame(kKitNv21, 8, 4), packed(kKitYuyv, 8, 4);
  EXPECT_EQ(BK_LumaPlaneOfImage(frame.get()).data, frame->plane[0]);
  // Packed YUYV mixes luma with chroma, so there is no plane of luma alone to point at.
  EXPECT_EQ(BK_LumaPlaneOfImage(packed.get()).data, nullptr);
}

}  // namespace
