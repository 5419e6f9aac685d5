#include "kit/layout.h"

namespace kit {

const pixels::Layout* LayoutOf(uint32_t format) {
  if (const pixels::Layout* layout = pixels::LayoutOfKit(format); layout != nullptr) return layout;
  const bool borrowed = format == MK_FMT_YUV24 || format == MK_FMT_PACKED6 || format == MK_FMT_I444;
  return borrowed ? pixels::LayoutOfMkImage(format) : nullptr;
}

pixels::View PixelsOf(const BK_Image& image) {
  const pixels::Layout* layout = LayoutOf(image.format);
  if (layout == nullptr) return {};
  if (layout->planes == 1) {
    uint8_t* pixels = image.buffer != nullptr ? image.buffer : image.plane[0];
    return pixels::ViewOf(layout, image.width, image.height, &pixels, image.pitch);
  }
  BK_Image planar = image;
  if (BK_NormalizeImage(&planar) != kOk) return {};
  return pixels::ViewOf(layout, image.width, image.height, planar.plane, planar.pitch);
}

}  // namespace kit
