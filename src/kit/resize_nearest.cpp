// The nearest sample by 16.16 steps from the first one.
#include "kit/layout.h"
#include "kit/resize.h"

namespace {

bool IsEmpty(const BK_Plane* plane) { return plane == nullptr || plane->width < 1 || plane->height < 1; }

void PickNearest(const uint8_t* source, int64_t source_pitch, const pixels::Component& component, uint64_t step_x,
                 uint64_t step_y, uint8_t* destination, int64_t pitch, int64_t width, int64_t height) {
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* from = source + static_cast<int64_t>(y * step_y >> 16) * source_pitch;
    uint8_t* to = destination + y * pitch;
    uint64_t at = 0;
    if (component.period == 1 && component.bytes == 1) {
      for (int64_t x = 0; x < width; ++x, at += step_x) to[x] = from[at >> 16];
    } else {
      for (int64_t x = 0; x < width; ++x, at += step_x)
        to[x] = from[pixels::ByteOf(component, static_cast<int64_t>(at >> 16))];
    }
  }
}

}  // namespace

Result BK_PlaneResizeNearest(const BK_Plane* source, BK_Plane* destination) {
  if (IsEmpty(source) || IsEmpty(destination)) return kErrorInvalidArgument;
  const int64_t width = destination->width, height = destination->height;
  PickNearest(source->data, source->pitch, {0, 1, 1, {}}, (source->width << 16) / width,
              (source->height << 16) / height, destination->data, destination->pitch, width, height);
  const auto scaled = [](int64_t position, int64_t to, int64_t from) {
    return static_cast<int32_t>(position * to / from);
  };
  const kit::Rect& rect = source->rect;
  destination->rect = {scaled(rect.left, width, source->width), scaled(rect.top, height, source->height),
                       scaled(rect.right, width, source->width), scaled(rect.bottom, height, source->height)};
  return kOk;
}

Result BK_ResampleLumaNearest(const BK_Image* image, uint8_t* destination, int64_t pitch, int64_t width,
                              int64_t height) {
  if (image == nullptr || destination == nullptr) return kErrorInvalidArgument;
  const pixels::View pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr || !pixels.layout->yuv || pixels.layout->kit == kKitYuv) return kErrorUnsupportedFormat;
  if (width < 1 || height < 1) return kOk;
  PickNearest(pixels.plane[0], pixels.pitch[0], pixels.layout->component[0], (pixels.width << 16) / width,
              (pixels.height << 16) / height, destination, pitch, width, height);
  return kOk;
}
