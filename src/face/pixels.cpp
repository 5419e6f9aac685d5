#include "face/pixels.h"

#include <algorithm>
#include <iterator>

pixels::View face::LookAt(const ImageDesc& picture) {
  constexpr uint32_t kFormats[] = {BELVISTA_BGR888, BELVISTA_RGB888, BELVISTA_BGRA8888, BELVISTA_RGBA8888,
                                   BELVISTA_YUYV,   BELVISTA_I420,   BELVISTA_YV12,     BELVISTA_GREY,
                                   BELVISTA_NV12,   BELVISTA_NV21,   kFormatGrey16};
  if (std::find(std::begin(kFormats), std::end(kFormats), picture.format) == std::end(kFormats)) return {};
  const pixels::View view = pixels::ViewOf(picture);
  if (view.layout == nullptr || view.width >> view.layout->chroma_x < 1 || view.height >> view.layout->chroma_y < 1)
    return {};
  return view;
}

face::PixelKind face::KindOf(const pixels::View& view) {
  if (view.layout == nullptr) return PixelKind::kNone;
  if (view.layout->caller == kFormatGrey16) return PixelKind::kGrey16;
  if (view.layout->components == 1) return PixelKind::kGrey;
  return view.layout->yuv ? PixelKind::kYuv : PixelKind::kBgr;
}
