#include "kit/guided_filter.h"

#include <algorithm>

#include "kit/box_mean.h"
#include "kit/layout.h"
#include "kit/line_rows.h"

namespace {

// Every step-th pixel and row of a grey picture, in rows of `pitch` bytes.
void Pick(const BK_Image& image, int64_t step_x, int64_t step_y, int64_t width, int64_t height, int64_t pitch,
          uint8_t* out) {
  const pixels::View pixels = kit::PixelsOf(image);
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* from = pixels.plane[0] + y * step_y * pixels.pitch[0];
    for (int64_t x = 0; x < width; ++x) out[y * pitch + x] = from[x * step_x];
  }
}

// How the input follows the guide at 1/s of the size: input = a * guide + b around every pixel, with a in 256ths.
class Fit {
 public:
  Fit(TMemHandle memory, int32_t width, int32_t height, int32_t radius)
      : a(memory, int64_t{width} * height),
        b(memory, int64_t{width} * height),
        memory_(memory),
        width_(width),
        height_(height),
        radius_(radius) {}

  Result Find(const BK_Image& guide, const BK_Image& in, int64_t step_x, int64_t step_y, float eps) {
    const auto pitch = static_cast<int32_t>(BK_Align4(width_));
    MemBlock<uint8_t> guide_mean(memory_, int64_t{pitch} * height_), in_mean(memory_, int64_t{pitch} * height_);
    if (!guide_mean || !in_mean || !a || !b) return kErrorNoMemory;
    Pick(guide, step_x, step_y, width_, height_, pitch, guide_mean.get());
    Pick(in, step_x, step_y, width_, height_, pitch, in_mean.get());
    const auto each_row = [&](auto row) {
      for (int64_t y = 0; y < height_; ++y)
        row(guide_mean.get() + y * pitch, in_mean.get() + y * pitch, a.get() + y * width_, b.get() + y * width_);
    };
    each_row([this](const uint8_t* i, const uint8_t* p, int32_t* ip, int32_t* ii) {
      for (int64_t x = 0; x < width_; ++x) {
        ip[x] = i[x] * p[x];
        ii[x] = i[x] * i[x];
      }
    });
    for (uint8_t* mean : {guide_mean.get(), in_mean.get()}) {
      TRY(BK_BoxMean8(memory_, mean, pitch, width_, height_, mean, radius_));
    }
    TRY(Smooth());
    each_row([this, eps](const uint8_t* i, const uint8_t* p, int32_t* slope, int32_t* offset) {
      kit::FitLine(i, p, eps, width_, slope, offset);
    });
    return Smooth();
  }

  MemBlock<int32_t> a, b;

 private:
  Result Smooth() {
    for (int32_t* map : {a.get(), b.get()}) TRY(BK_BoxMean32(memory_, map, width_, height_, map, radius_));
    return 0;
  }

  TMemHandle memory_;
  int32_t width_, height_, radius_;
};

}  // namespace

Result BK_GuidedFilterBlend(TMemHandle memory, const BK_Image* guide, const BK_Image* in, BK_Image* out, int32_t radius,
                            int32_t s, float eps, int32_t level) {
  if (guide == nullptr || in == nullptr || out == nullptr) return kErrorInvalidArgument;
  for (const BK_Image* image : {guide, in, const_cast<const BK_Image*>(out)})
    if (image->format != kKitGrey) return kErrorUnsupportedFormat;
  if (s < 1) return kErrorInvalidArgument;
  if (radius < s || radius < 1 || in->width <= 2 * radius + 1 || in->height <= 2 * radius + 1 || level <= 0) return kOk;
  const int32_t width = std::min({guide->width, in->width, out->width});
  const int32_t height = std::min({guide->height, in->height, out->height});
  const int32_t small_width = width / s, small_height = height / s;
  if (small_width < 1 || small_height < 1) return kOk;
  Fit fit(memory, small_width, small_height, radius / s);
  TRY(fit.Find(*guide, *in, width / small_width, height / small_height, eps));
  const pixels::View from = kit::PixelsOf(*guide), input = kit::PixelsOf(*in), to = kit::PixelsOf(*out);
  const int32_t scale_x = 256 * small_width / width, scale_y = 256 * small_height / height;
  const int32_t weight = level >= 100 ? 256 : level * 256 / 100;
  for (int32_t y = 0; y < height; ++y) {
    const int64_t row = int64_t{y * scale_y >> 8} * small_width;
    kit::FollowLine(fit.a.get() + row, fit.b.get() + row, scale_x, from.plane[0] + y * from.pitch[0],
                    input.plane[0] + y * input.pitch[0], weight, width, to.plane[0] + y * to.pitch[0]);
  }
  return kOk;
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
