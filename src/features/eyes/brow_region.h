// The brows of a face, and their colours: what contrast, hair, saturation and dye of brows share.
#pragma once

#include <algorithm>

#include "features/eyes/pair.h"
#include "kit/layout.h"

namespace eyes {

// A brow's box in the frame, its corners at even pixels.
struct BrowRegion {
  BK_Image view;
  BK_Plane mask;  // of the view's size
};
BrowRegion CutBrow(const BK_Image& frame, const BK_Plane& mask);

// Masks of brow 1 and 2 at the frame's size; on video drawn at half of it. Each plane's rectangle says where it lies.
Result DrawBrows(const CorvaneContext& context, const BK_Image& frame, int64_t face, OwnedPlane masks[2]);

// Runs change(region) for both brows of a face.
template <typename Change>
Result ChangeBrows(const CorvaneContext& context, const BK_Image& frame, int64_t face, Change&& change) {
  OwnedPlane masks[2];
  TRY(DrawBrows(context, frame, face, masks));
  const kit::Rect boxes[2] = {masks[0]->rect, masks[1]->rect};
  return RunPair(context.pool, boxes, [&](int64_t i) -> Result {
    const BrowRegion region = CutBrow(frame, *masks[i]);
    return region.mask.width > 0 && region.mask.height > 0 ? change(region) : Result(kOk);
  });
}

// Two neighbouring pixels that share their chroma.
struct ColourPair {
  uint8_t y[2], u, v;
  uint8_t weight[2];

  uint32_t Yuv(int i) const { return static_cast<uint32_t>(y[i] << 16 | u << 8 | v); }
};

// Runs use(pair) for all pairs of the region. A pair that it returns true for is written back; of 4:2:0 chroma, which
// belongs to two rows, the lower one decides.
template <typename Use>
void ForPairs(const BrowRegion& region, Use&& use) {
  const auto [luma, blue, red] = kit::PixelsOf(region.view).Parts();
  if (luma.data == nullptr) return;
  for (int32_t y = 0; y < region.mask.height; ++y) {
    const uint8_t* weight = region.mask.data + y * region.mask.pitch;
    uint8_t* y_row = luma.data + y * luma.pitch;
    uint8_t* u_row = blue.data + (y >> blue.shift_y) * blue.pitch;
    uint8_t* v_row = red.data + (y >> red.shift_y) * red.pitch;
    const bool decides = blue.shift_y == 0 || y % 2 == 1;
    for (int32_t x = 0; x + 1 < region.mask.width; x += 2) {
      uint8_t *first = y_row + x * luma.step, *u = u_row + x / 2 * blue.step, *v = v_row + x / 2 * red.step;
      ColourPair pair = {{first[0], first[luma.step]}, *u, *v, {weight[x], weight[x + 1]}};
      if (!use(pair)) continue;
      first[0] = pair.y[0];
      first[luma.step] = pair.y[1];
      if (decides) *u = pair.u, *v = pair.v;
    }
  }
}

}  // namespace eyes
