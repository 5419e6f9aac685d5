#include "kit/histogram.h"

#include <algorithm>
#include <iterator>

#include "kit/layout.h"

namespace {

struct LumaSource {
  const uint8_t* data = nullptr;
  int64_t pitch = 0;
  int64_t bytes = 0;  // of one pixel
  bool colours = false;
};

LumaSource SourceOf(const BK_Image& image) {
  constexpr uint32_t kFormats[] = {kKitGrey, kKitYuyv, kKitRgb, kKitBgr, kKitI420, kKitNv12, kKitNv21};
  if (std::find(std::begin(kFormats), std::end(kFormats), image.format) == std::end(kFormats)) return {};
  const pixels::View pixels = kit::PixelsOf(image);
  if (pixels.layout == nullptr) return {};
  return {pixels.plane[0], pixels.pitch[0], pixels.layout->row_bytes[0] / 2, !pixels.layout->yuv};
}

uint8_t ValueAt(const LumaSource& source, int64_t x, int64_t y) {
  const uint8_t* pixel = source.data + y * source.pitch + x * source.bytes;
  return source.colours ? static_cast<uint8_t>((pixel[0] + pixel[1] + pixel[2]) / 3) : *pixel;
}

}  // namespace

Result BK_ImageHistogram(const BK_Image* image, uint32_t histogram[256]) {
  if (image == nullptr || histogram == nullptr) return kErrorInvalidArgument;
  std::fill_n(histogram, 256, 0);
  const LumaSource source = SourceOf(*image);
  if (source.data == nullptr) return kErrorUnsupportedFormat;
  constexpr int64_t kMaxSamples = 230400;
  const int64_t width = image->width, height = image->height;
  int64_t k = 1;
  while (width / k * (height / k) > kMaxSamples) ++k;
  for (int64_t y = 0; y < height; y += k)
    for (int64_t x = 0; x < width; x += k) ++histogram[ValueAt(source, x, y)];
  return kOk;
}

Result BK_MaskedHistogram(const BK_Image* image, const BK_Plane* mask, int64_t k, uint32_t histogram[256],
                          int64_t minimum) {
  if (image == nullptr || mask == nullptr || histogram == nullptr) return kErrorInvalidArgument;
  std::fill_n(histogram, 256, 0);
  const LumaSource source = SourceOf(*image);
  if (source.data == nullptr) return kErrorUnsupportedFormat;
  k = std::max<int64_t>(k, 1);
  int shift = 0;
  while ((int64_t{1} << shift) < k) ++shift;
  // The picture may be wider and higher than the mask by a part of k.
  const int64_t columns = image->width / k, end = image->height / k * k;
  for (int64_t y = 0; y < end; y += k) {
    const uint8_t* row = mask->data + (y >> shift) * mask->pitch;
    for (int64_t x = 0; x < columns; ++x)
      if (row[x] >= minimum) ++histogram[ValueAt(source, x * k, y)];
  }
  return kOk;
}

Result BK_OtsuThreshold(const uint32_t histogram[256], BK_OtsuResult* out) {
  if (histogram == nullptr || out == nullptr) return kErrorInvalidArgument;
  int64_t all = 0, all_values = 0;
  for (int64_t i = 0; i < 256; ++i) {
    all += histogram[i];
    all_values += i * histogram[i];
  }
  if (all < 1) return kErrorEmptyHistogram;
  *out = {120, 0, 0, 0, 0, 0};
  int64_t dark = histogram[0], dark_values = 0;
  const auto share = [all](int64_t count) { return static_cast<float>(count) / static_cast<float>(all); };
  for (int64_t t = 1; t < 256; ++t) {
    dark += histogram[t];
    dark_values += t * histogram[t];
    const int64_t bright = all - dark;
    const int64_t mean0 = dark > 0 ? dark_values / dark : 0;
    const int64_t mean1 = bright > 0 ? (all_values - dark_values) / bright : 0;
    const float score = share(dark) * share(bright) * static_cast<float>((mean0 - mean1) * (mean0 - mean1));
    if (score > out->score)
      *out = {static_cast<uint32_t>(t),
              static_cast<uint32_t>(mean0),
              static_cast<uint32_t>(mean1),
              share(dark),
              share(bright),
              score};
  }
  return kOk;
}

int64_t BK_SelectMedian(void* values, int64_t n, int32_t code) {
  if (values == nullptr || n < 1) return kErrorGeneral;
  const auto median = [n](auto* first) -> int64_t {
    std::nth_element(first, first + n / 2, first + n);
    return first[n / 2];
  };
  if (code == kit::kU8) return median(static_cast<uint8_t*>(values));
  if (code == kit::kU16) return median(static_cast<uint16_t*>(values));
  return kErrorGeneral;
}

int64_t BK_ArgMax(const void* values, int64_t n, int32_t code) {
  if (code != kit::kU16) return kErrorGeneral;
  if (n < 2) return 0;
  const auto* first = static_cast<const uint16_t*>(values);
  return std::max_element(first, first + n) - first;
}
