/*
 * Checks the kit's histograms, the Otsu threshold taken from them, and the searches for the median
 * and the largest entry. Histograms are judged by how many samples they hold and in which bins;
 * the searches are compared with the standard library on drawn values.
 */
#include "kit/histogram.h"

#include <algorithm>

#include "kit/support.h"

using namespace kit_test;

namespace {

// Each counted pixel adds one to a single bin, so the sum tells how many pixels were visited.
uint32_t Samples(const uint32_t histogram[256]) {
  uint32_t sum = 0;
  for (int i = 0; i < 256; ++i) sum += histogram[i];
  return sum;
}

TEST(KitHistogram, CountsOnAGrid) {
  uint32_t histogram[256];
  for (const auto& [width, height, step] : {std::tuple{640, 360, 1}, {641, 360, 2}, {1920, 1080, 3}, {4000, 3000, 8}}) {
    Bytes plane(width, height, width);
    const BK_Image image = plane.Grey();
    ASSERT_EQ(BK_ImageHistogram(&image, histogram), 0);
    // The step is never passed in: the histogram has to choose it from the picture's size. Sides
    // round up, so 641 x 360 with step 2 gives 321 * 180 = 57780 samples.
    EXPECT_EQ(Samples(histogram), static_cast<uint32_t>((width + step - 1) / step * ((height + step - 1) / step)));
  }
}

TEST(KitHistogram, EveryFormatsValue) {
  for (const uint32_t format : {kKitGrey, kKitYuyv, kKitRgb, kKitBgr, kKitI420, kKitNv12, kKitNv21}) {
    Picture picture(format, 6, 2);
    picture.Fill([](int64_t, int64_t) { return 10 << 16 | 20 << 8 | 31; });
    uint32_t histogram[256];
    ASSERT_EQ(BK_ImageHistogram(picture.get(), histogram), 0);
    // The packed colour formats are counted by their middle component, 20, and the others by their
    // first, 10. All 6 * 2 pixels land in that one bin.
    EXPECT_EQ(histogram[format == kKitRgb || format == kKitBgr ? 20 : 10], 12u);
  }
  Picture other(kKitI422, 6, 2);
  // The 5 is there to show that a refused format still clears the table.
  uint32_t histogram[256] = {5};
  EXPECT_EQ(BK_ImageHistogram(other.get(), histogram), kErrorUnsupportedFormat);
  EXPECT_EQ(Samples(histogram), 0u);
}

// The mask at half size ends before the picture's odd last column and row.
TEST(KitHistogram, UnderAMask) {
  Bytes plane(13, 9), mask(6, 4);
  const BK_Image image = plane.Grey();
  const BK_Plane weights = mask.Plane();
  uint32_t histogram[256], expected[256] = {};
  for (int64_t y = 0; y < 4; ++y)
    for (int64_t x = 0; x < 6; ++x)
      if (mask.At(x, y) >= 100) ++expected[plane.At(2 * x, 2 * y)];
  ASSERT_EQ(BK_MaskedHistogram(&image, &weights, 2, histogram, 100), 0);
  EXPECT_TRUE(std::equal(histogram, histogram + 256, expected));
}

TEST(KitHistogram, Otsu) {
  uint32_t histogram[256] = {};
  BK_OtsuResult result = {};
  EXPECT_EQ(BK_OtsuThreshold(histogram, &result), kErrorEmptyHistogram);
  histogram[77] = 10;
  ASSERT_EQ(BK_OtsuThreshold(histogram, &result), 0);
  // With a single filled bin there is nothing to separate, and the result is a fixed 120, not the
  // 77 that was filled.
  EXPECT_EQ(result.threshold, 120u);
  EXPECT_EQ(result.mean1, 0u);
  // As many samples as the largest pictures have.
  histogram[77] = 0;
  // 30000000 * 200 is 6000000000, more than 32 bits hold, so the sums of levels have to be wider.
  histogram[40] = histogram[200] = 30000000;
  ASSERT_EQ(BK_OtsuThreshold(histogram, &result), 0);
  // The threshold itself belongs to the lower class, whose mean is also 40.
  EXPECT_EQ(result.threshold, 40u);
  EXPECT_EQ(result.mean0, 40u);
  EXPECT_EQ(result.mean1, 200u);
  EXPECT_EQ(result.weight0, 0.5f);
}

TEST(KitHistogram, MedianAndLargest) {
  for (int run = 0; run < 200; ++run) {
    std::vector<uint16_t> words(static_cast<size_t>(Pick(1, 60)));
    // At most 41 different levels make ties frequent, and they fit a byte too. Among equal maxima
    // the first index counts, and for an even count the median is the upper of the two middle
    // values.
    for (uint16_t& word : words) word = static_cast<uint16_t>(Pick(0, 40));
    std::vector<uint8_t> bytes(words.begin(), words.end());
    std::vector<uint16_t> sorted = words;
    std::sort(sorted.begin(), sorted.end());
    const auto n = static_cast<int64_t>(words.size());
    EXPECT_EQ(BK_ArgMax(words.data(), n, kit::kU16), std::max_element(words.begin(), words.end()) - words.begin());
    EXPECT_EQ(BK_SelectMedian(bytes.data(), n, kit::kU8), sorted[words.size() / 2]);
    EXPECT_EQ(BK_SelectMedian(words.data(), n, kit::kU16), sorted[words.size() / 2]);
  }
  uint32_t other[] = {3, 1};
  // Element types that a search does not handle give -1, which no index or unsigned entry can be.
  EXPECT_EQ(BK_SelectMedian(other, 2, kit::kU32), -1);
  EXPECT_EQ(BK_ArgMax(other, 2, kit::kU8), -1);
}

}  // namespace
