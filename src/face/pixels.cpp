#include "face/pixels.h"

namespace face {
namespace {

struct Place {
  uint8_t plane, offset, step, shift_x, shift_y;
};

struct Layout {
  uint32_t format;
  PixelKind kind;
  Place part[3];
};

constexpr Layout kLayouts[] = {
    {BELVISTA_BGR888, PixelKind::kBgr, {{0, 0, 3, 0, 0}, {0, 1, 3, 0, 0}, {0, 2, 3, 0, 0}}},
    {BELVISTA_RGB888, PixelKind::kBgr, {{0, 2, 3, 0, 0}, {0, 1, 3, 0, 0}, {0, 0, 3, 0, 0}}},
    {BELVISTA_BGRA8888, PixelKind::kBgr, {{0, 0, 4, 0, 0}, {0, 1, 4, 0, 0}, {0, 2, 4, 0, 0}}},
    {BELVISTA_RGBA8888, PixelKind::kBgr, {{0, 2, 4, 0, 0}, {0, 1, 4, 0, 0}, {0, 0, 4, 0, 0}}},
    {BELVISTA_YUYV, PixelKind::kYuv, {{0, 0, 2, 0, 0}, {0, 1, 4, 1, 0}, {0, 3, 4, 1, 0}}},
    {BELVISTA_I420, PixelKind::kYuv, {{0, 0, 1, 0, 0}, {1, 0, 1, 1, 1}, {2, 0, 1, 1, 1}}},
    {BELVISTA_YV12, PixelKind::kYuv, {{0, 0, 1, 0, 0}, {2, 0, 1, 1, 1}, {1, 0, 1, 1, 1}}},
    {BELVISTA_GREY, PixelKind::kGrey, {{0, 0, 1, 0, 0}, {0, 0, 1, 0, 0}, {0, 0, 1, 0, 0}}},
    {BELVISTA_NV12, PixelKind::kYuv, {{0, 0, 1, 0, 0}, {1, 0, 2, 1, 1}, {1, 1, 2, 1, 1}}},
    {BELVISTA_NV21, PixelKind::kYuv, {{0, 0, 1, 0, 0}, {1, 1, 2, 1, 1}, {1, 0, 2, 1, 1}}},
    {kFormatGrey16, PixelKind::kGrey16, {{0, 0, 2, 0, 0}, {0, 0, 2, 0, 0}, {0, 0, 2, 0, 0}}},
};

}  // namespace

PixelView LookAt(const ImageDesc& picture) {
  PixelView view;
  for (const Layout& layout : kLayouts) {
    if (layout.format != picture.format) continue;
    for (int i = 0; i < 3; ++i) {
      const Place& place = layout.part[i];
      if (picture.plane[place.plane] == nullptr) return {};
      // A picture one pixel wide or high has no whole chroma sample.
      const int32_t columns = picture.width >> place.shift_x, rows = picture.height >> place.shift_y;
      if (columns < 1 || rows < 1) return {};
      view.part[i] = {picture.plane[place.plane] + place.offset,
                      picture.pitch[place.plane],
                      place.step,
                      place.shift_x,
                      place.shift_y,
                      columns - 1,
                      rows - 1};
    }
    view.kind = layout.kind;
    view.width = picture.width;
    view.height = picture.height;
  }
  return view;
}

}  // namespace face
