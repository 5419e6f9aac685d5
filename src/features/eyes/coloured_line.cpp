#include "features/eyes/coloured_line.h"

#include <algorithm>
#include <array>

#include "features/eyes/iris_walk.h"
#include "kit/convert.h"
#include "makeup/blend.h"
#include "makeup/templates.h"
#include "platform/saturate.h"

namespace eyes {
namespace {

using Layers = std::array<OwnedMask, 4>;  // blue, green, red, and 255 - alpha

Result LoadLayer(TMemHandle memory, const MkImage& drawn, int layer, OwnedMask* out) {
  const MkRect rect = {0, 0, drawn.width, drawn.height};
  *out = OwnedMask(memory, &rect);
  if (!*out) return kErrorNoMemory;
  const bool alpha = layer == 3;
  const int plane = alpha ? 0 : 1, step = alpha ? 1 : 3, first = alpha ? 0 : layer;
  for (int64_t y = 0; y < rect.bottom; ++y) {
    const uint8_t* const from = drawn.plane[plane] + y * drawn.pitch[plane] + first;
    uint8_t* const row = (*out)->data + y * (*out)->pitch;
    for (int64_t x = 0; x < rect.right; ++x) row[x] = from[x * step];
  }
  return kOk;
}

// Both colours are R << 16 | G << 8 | B.
uint32_t Tinted(uint32_t skin, uint32_t ink, int64_t weight) {
  const uint32_t own = MK_RgbToHsv(skin), hue = MK_RgbToHsv(ink) & 0xFF0000;
  const uint32_t saturation = std::min<uint32_t>(2 * (own >> 8 & 255) + 30, 255);
  const uint32_t tint = MK_HsvToRgb(hue | saturation << 8 | (own & 255));
  uint32_t mixed = 0;
  for (int shift = 0; shift < 24; shift += 8) {
    const int64_t from = skin >> shift & 255, to = tint >> shift & 255;
    const int64_t value = Byte(((256 - weight) * from + weight * to) >> 8);
    mixed |= static_cast<uint32_t>(value) << shift;
  }
  return mixed;
}

void Blend(const pixels::View& frame, const Layers& layers, int64_t strength) {
  const MkRect& box = layers[0]->rect;
  ForBox(frame, box, [&](int64_t x, int64_t y, Yuv* colour) {
    const int64_t weight = (255 - WeightAt(*layers[3], x, y)) * strength / 128;
    if (weight == 0) return;
    const auto at = [&](int layer) { return uint32_t{WeightAt(*layers[static_cast<size_t>(layer)], x, y)}; };
    uint32_t rgb, yuv = static_cast<uint32_t>(colour->y << 16 | colour->u << 8 | colour->v);
    BK_YuvToRgb(yuv, &rgb);
    BK_RgbToYuv(Tinted(rgb, at(2) << 16 | at(1) << 8 | at(0), weight), &yuv);
    *colour = {yuv >> 16 & 255, yuv >> 8 & 255, yuv & 255};
  });
}

}  // namespace

Result DrawColouredLine(MakeupContext* context, const MkImage& frame, const MkTemplate& shape,
                        const MkCoordMap (&maps)[2], int64_t strength) {
  if (frame.format != MK_FMT_YUYV) return kOk;
  if (shape.point_count != 3) return kErrorBadPoint;
  Layers eyes[2];
  for (int layer = 0; layer < 4; ++layer) {
    OwnedMask drawn;
    TRY(LoadLayer(context->mem, shape.image, layer, &drawn));
    for (int eye = 0; eye < 2; ++eye)
      TRY(MK_MergeMask(context->mem, drawn.get(), &maps[eye], kMergeNearest, 255,
                       &eyes[eye][static_cast<size_t>(layer)]));
  }
  const pixels::View view = FrameView(frame);
  if (view.layout == nullptr) return kErrorInvalidArgument;
  for (const Layers& layers : eyes)
    if (layers[0]) Blend(view, layers, strength);
  return kOk;
}

}  // namespace eyes
