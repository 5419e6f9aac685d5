#include "kit/guided_filter.h"

#include <algorithm>

#include "kit/box_mean.h"
#include "kit/layout.h"
#include "kit/line_rows.h"

namespace {

// Every step-th pixel and row of a grey picture, in rows of `pitch` bytes.
void Pick(const BK_Image& image, int64_t step_x, int64_t step_y, int64_t width, int64_t height, int64_t pitch,
          uint8_t* out) {
  const kit::Pixels pixels = kit::PixelsOf(image);
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* from = pixels.plane[0] + y * step_y * pixels.pitch[0];
    for (int64_t x = 0; x < width; ++x) out[y * pitch + x] = from[x * step_x];
  }
}

}  // namespace

Result BK_GuidedFilterBlend(TMemHandle memory, const BK_Image* guide, const BK_Image* in, BK_Image* out, int32_t radius,
                            int32_t s, float eps, int32_t level) {
  if (guide == nullptr || in == nullptr || out == nullptr) return kErrorInvalidArgument;
  for (const BK_Image* image : {guide, in, const_cast<const BK_Image*>(out)})
    if (image->format != BK_FMT_GREY) return kErrorUnsupportedFormat;
  if (s < 1) return kErrorInvalidArgument;
  if (radius < s || radius < 1 || in->width <= 2 * radius + 1 || in->height <= 2 * radius + 1 || level <= 0) return 0;
  const int32_t weight = level >= 100 ? 256 : level * 256 / 100;
  const int32_t width = std::min({guide->width, in->width, out->width});
  const int32_t height = std::min({guide->height, in->height, out->height});
  const int32_t small_width = width / s, small_height = height / s, small_radius = radius / s;
  if (small_width < 1 || small_height < 1) return 0;
  const auto pitch = static_cast<int32_t>(BK_Align4(small_width));
  const int64_t bytes = int64_t{pitch} * small_height, count = int64_t{small_width} * small_height;
  MemBlock<uint8_t> guide_mean(memory, bytes), in_mean(memory, bytes);
  MemBlock<int32_t> a(memory, count), b(memory, count);
  if (!guide_mean || !in_mean || !a || !b) return kErrorNoMemory;
  const int32_t step_x = width / small_width, step_y = height / small_height;
  Pick(*guide, step_x, step_y, small_width, small_height, pitch, guide_mean.get());
  Pick(*in, step_x, step_y, small_width, small_height, pitch, in_mean.get());
  for (int64_t y = 0; y < small_height; ++y) {
    const uint8_t *i = guide_mean.get() + y * pitch, *p = in_mean.get() + y * pitch;
    int32_t *ip = a.get() + y * small_width, *ii = b.get() + y * small_width;
    for (int64_t x = 0; x < small_width; ++x) {
      ip[x] = i[x] * p[x];
      ii[x] = i[x] * i[x];
    }
  }
  for (uint8_t* mean : {guide_mean.get(), in_mean.get()}) {
    const Result result = BK_BoxMean8(memory, mean, pitch, small_width, small_height, mean, small_radius);
    if (result != 0) return result;
  }
  const auto smooth = [&](int32_t* map) {
    return BK_BoxMean32(memory, map, small_width, small_height, map, small_radius);
  };
  for (int32_t* map : {a.get(), b.get()})
    if (const Result result = smooth(map); result != 0) return result;
  for (int64_t y = 0; y < small_height; ++y) {
    const uint8_t *i = guide_mean.get() + y * pitch, *p = in_mean.get() + y * pitch;
    kit::FitLine(i, p, eps, small_width, a.get() + y * small_width, b.get() + y * small_width);
  }
  for (int32_t* map : {a.get(), b.get()})
    if (const Result result = smooth(map); result != 0) return result;
  const kit::Pixels from = kit::PixelsOf(*guide), input = kit::PixelsOf(*in), to = kit::PixelsOf(*out);
  const int32_t scale_x = 256 * small_width / width, scale_y = 256 * small_height / height;
  for (int32_t y = 0; y < height; ++y) {
    const uint8_t *i = from.plane[0] + y * from.pitch[0], *p = input.plane[0] + y * input.pitch[0];
    uint8_t* q = to.plane[0] + y * to.pitch[0];
    const int64_t row = int64_t{y * scale_y >> 8} * small_width;
    kit::FollowLine(a.get() + row, b.get() + row, scale_x, i, p, weight, width, q);
  }
  return 0;
}

Result BK_GuidedFilter(TMemHandle memory, const BK_Image* guide, const BK_Image* in, BK_Image* out, int32_t radius,
                       int32_t s, float eps) {
  return BK_GuidedFilterBlend(memory, guide, in, out, radius, s, eps, 100);
}

Result BK_GuidedFilterBuffers(TMemHandle memory, const BK_Buffer* guide, const BK_Buffer* in, BK_Buffer* out,
                              int32_t radius, int32_t s, float eps, int32_t level) {
  if (guide == nullptr || in == nullptr || out == nullptr) return kErrorInvalidArgument;
  const BK_Image grey_guide = BK_BufferToGrayImage(guide), grey_in = BK_BufferToGrayImage(in);
  BK_Image grey_out = BK_BufferToGrayImage(out);
  return BK_GuidedFilterBlend(memory, &grey_guide, &grey_in, &grey_out, radius, s, eps, level);
}
