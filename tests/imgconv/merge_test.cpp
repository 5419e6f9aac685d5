#include <gtest/gtest.h>

#include <algorithm>
#include <span>

#include "imgconv/convert.h"
#include "imgconv/pictures.h"
#include "imgconv/targets.h"
#include "support/same.h"

namespace {

using test::Picture;

constexpr uint32_t kCallerFormats[] = {0x101, 0x105, 0x201, 0x204, 0x302, 0x304, 0x305, 0x401,
                                       0x501, 0x503, 0x601, 0x602, 0x603, 0x604, 0x605, 0x805};

// A picture on its way: to the working format and back.
struct Journey {
  ImgConvContext* context = CVT_Create(nullptr);
  MemBlock<uint8_t> pixels, retouched_pixels;
  ImageDesc before{}, after{};

  explicit Journey(const Picture& source) {
    const ImageDesc part = imgconv::EvenPart(*source.desc());
    pixels = imgconv::MakeWorkPicture(nullptr, part.width, part.height, &before);
    retouched_pixels = imgconv::MakeWorkPicture(nullptr, part.width, part.height, &after);
    EXPECT_EQ(0, imgconv::ConvertAny(context, &part, &before));
    std::copy(pixels.begin(), pixels.end(), retouched_pixels.begin());
  }
  ~Journey() { EXPECT_EQ(0, CVT_Destroy(nullptr, context)); }
};

TEST(MergeChange, NothingChangedGivesTheSource) {
  for (const uint32_t format : kCallerFormats)
    for (const int size : {4, 37, 128}) {
      SCOPED_TRACE(testing::Message() << std::hex << format << std::dec << ", " << size);
      const Picture source(format, size, size + 1, 1);
      Picture same(source), apart(format, size, size + 1, 2);
      Journey way(source);
      ASSERT_EQ(0, imgconv::MergeChange(way.context, source.desc(), &way.before, &way.after, apart.desc()));
      ASSERT_EQ(0, imgconv::MergeChange(nullptr, same.desc(), &way.before, &way.after, same.desc()));
      ASSERT_TRUE(Same(source, same));
      for (int p = 0; p < source.shape().planes; ++p) {
        const imgconv::PlaneSize payload = imgconv::PayloadOf(format, size, size + 1, p);
        const int pitch = source.desc()->pitch[p];
        for (int y = 0; y < payload.rows; ++y)
          ASSERT_TRUE(Same(std::span(source.desc()->plane[p] + y * pitch, payload.row_bytes),
                           std::span(apart.desc()->plane[p] + y * pitch, payload.row_bytes)))
              << "plane " << p << ", row " << y;
      }
    }
}

// A block of 4 x 4 pixels gets lighter by 20 levels. Its own bytes follow, all others and every alpha stay.
TEST(MergeChange, OneBlockChangesItsOwnPixelsOnly) {
  for (const uint32_t format : kCallerFormats) {
    SCOPED_TRACE(testing::Message() << std::hex << format);
    Picture source(format, 150, 21, 3);
    for (int p = 0; p < source.shape().planes; ++p)  // room for the change
      for (int i = 0; i < 21 / (p == 0 ? 1 : source.shape().down) * source.desc()->pitch[p]; ++i)
        source.desc()->plane[p][i] = static_cast<uint8_t>(100 + source.desc()->plane[p][i] % 16);
    Picture destination(source);
    Journey way(source);
    for (int y = 8; y < 12; ++y)
      for (int x = 64; x < 68; ++x) way.after.plane[0][y * way.after.pitch[0] + x] += 20;
    ASSERT_EQ(0, imgconv::MergeChange(way.context, source.desc(), &way.before, &way.after, destination.desc()));
    const int bytes = source.shape().bytes;
    for (int y = 0; y < 21; ++y)
      for (int x = 0; x < 150; ++x)
        for (int c = 0; c < bytes; ++c) {
          const int at = y * source.desc()->pitch[0] + x * bytes + c;
          const int change = destination.desc()->plane[0][at] - source.desc()->plane[0][at];
          const bool inside = y >= 8 && y < 12 && x >= 64 && x < 68;
          const bool luma = source.IsRgb() ? bytes < 4 || source.shape().order[c] != 'A'
                                           : bytes == 1 || source.shape().order[bytes == 2 ? x % 2 * 2 + c : c] == 'Y';
          if (bytes == 2 && source.IsRgb()) {
            ASSERT_TRUE(inside || change == 0);
          } else {
            ASSERT_EQ(inside && luma ? 20 : 0, change) << x << ", " << y << ", " << c;
          }
        }
    if (format == 0x105) {  // red in the upper five bits: 20 levels are two or three steps of eight
      const int steps = (destination.Word(65, 9)[1] >> 3) - (source.Word(65, 9)[1] >> 3);
      EXPECT_TRUE(steps == 2 || steps == 3) << steps;
    }
  }
}

// Wherever the working pictures differ, every component but alpha becomes source + after - before.
TEST(MergeChange, AddsWhatBothConversionsDifferBy) {
  test::ForEachTarget([] {
    for (const uint32_t format : {0x201, 0x204, 0x302, 0x304, 0x305, 0x401, 0x501, 0x601, 0x602, 0x603, 0x604, 0x805}) {
      // The largest photos have more than 4096 columns, or rows.
      const int width = format == 0x201 || format == 0x601 ? 4802
                        : format == 0x501                  ? 90
                                                           : 202,
                height = format == 0x501 ? 4804 : 36;
      SCOPED_TRACE(testing::Message() << std::hex << format);
      const Picture source(format, width, height, 5), before(0x802, width, height, 6);
      Picture after(before), old(source), now(source), merged(format, width, height, 7);
      for (int y = 3; y < height - 6; ++y)
        for (int x = 70; x < width - 12; ++x) after.desc()->plane[0][y * after.desc()->pitch[0] + x] ^= x * y % 64;
      for (int x = 0; x < width - 12; ++x) after.desc()->plane[1][9 * after.desc()->pitch[1] + x] ^= 31;
      ASSERT_EQ(0, imgconv::ConvertAny(nullptr, before.desc(), old.desc()));
      ASSERT_EQ(0, imgconv::ConvertAny(nullptr, after.desc(), now.desc()));
      ASSERT_EQ(0, imgconv::MergeChange(nullptr, source.desc(), before.desc(), after.desc(), merged.desc()));
      for (int p = 0; p < source.shape().planes; ++p) {
        const imgconv::PlaneSize payload = imgconv::PayloadOf(format, width, height, p);
        for (int64_t y = 0; y < payload.rows; ++y)
          for (int64_t x = 0; x < payload.row_bytes; ++x) {
            const auto at = [=](const Picture& picture) {
              return int{picture.desc()->plane[p][y * picture.desc()->pitch[p] + x]};
            };
            ASSERT_EQ(std::clamp(at(source) + at(now) - at(old), 0, 255), at(merged)) << p << ", " << x << ", " << y;
          }
      }
    }
  });
}

// Less than half a step leaves 16-bit colours alone, dark ones too.
TEST(MergeChange, SixteenBitColoursGoToTheNearestStep) {
  struct Case {
    int change, five, six;  // levels of luma; steps of fields with so many bits
  };
  constexpr Case kCases[] = {{-8, -1, -2}, {-1, 0, 0}, {1, 0, 0}, {8, 1, 2}};
  test::ForEachTarget([&] {
    for (const uint32_t format : {0x101, 0x105})
      for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << std::hex << format << std::dec << ", " << c.change);
        Picture source(format, 202, 36, 5), merged(source), before(0x802, 202, 36, 6);
        for (int p = 0; p < 2; ++p)
          std::fill_n(before.desc()->plane[p], (36 >> p) * before.desc()->pitch[p], uint8_t{128});
        Picture after(before);
        std::fill_n(after.desc()->plane[0], 36 * after.desc()->pitch[0], static_cast<uint8_t>(128 + c.change));
        ASSERT_EQ(0, imgconv::MergeChange(nullptr, source.desc(), before.desc(), after.desc(), merged.desc()));
        for (int i = 0; i < 202 * 36; ++i) {
          const uint8_t *from = source.Word(i % 202, i / 202), *to = merged.Word(i % 202, i / 202);
          const int old = from[0] | from[1] << 8, now = to[0] | to[1] << 8;
          ASSERT_EQ(now >> 11, std::clamp((old >> 11) + c.five, 0, 31)) << i;
          ASSERT_EQ(now >> 5 & 63, std::clamp((old >> 5 & 63) + c.six, 0, 63)) << i;
          ASSERT_EQ(now & 31, std::clamp((old & 31) + c.five, 0, 31)) << i;
        }
      }
  });
}

TEST(MergeChange, RefusesWithoutWriting) {
  const Picture source(0x201, 16, 16, 1);
  Picture destination(0x201, 16, 16, 2), grey(0x302, 16, 16, 2);
  const Picture untouched(destination);
  Journey way(source);
  ImageDesc smaller = way.after;
  smaller.width = 14;
  EXPECT_EQ(-2, imgconv::MergeChange(way.context, source.desc(), &way.before, &smaller, destination.desc()));
  EXPECT_EQ(-2, imgconv::MergeChange(way.context, source.desc(), &way.before, &way.after, grey.desc()));
  EXPECT_EQ(-1, imgconv::MergeChange(way.context, source.desc(), &way.before, nullptr, destination.desc()));
  destination.desc()->pitch[0] = 47;
  EXPECT_EQ(-2, imgconv::MergeChange(way.context, source.desc(), &way.before, &way.after, destination.desc()));
  EXPECT_TRUE(Same(untouched, destination));
}

}  // namespace
