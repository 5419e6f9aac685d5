#include "corvane/landmark_masks.h"

#include <algorithm>

#include "kit/guided_filter.h"
#include "kit/layout.h"

bool corvane::OutOfSight(const float (*landmarks)[2], std::initializer_list<int> which) {
  const float* const first = landmarks[*which.begin()];
  const auto share = [&](int axis) {
    return std::all_of(which.begin(), which.end(), [&](int i) { return landmarks[i][axis] == first[axis]; });
  };
  return share(0) || share(1);
}

Result corvane::BK_GreyCrop(const BK_Image& image, const Box& box, int64_t step, BK_Plane* grey) {
  const pixels::View pixels = kit::PixelsOf(image);
  if (pixels.layout == nullptr || pixels.plane[0] == nullptr) return kErrorUnsupportedFormat;
  const pixels::Layout& layout = *pixels.layout;
  const bool rgb = layout.kit == kKitBgr || layout.kit == kKitRgb;
  if (!rgb && !layout.yuv && layout.components != 1) return kErrorUnsupportedFormat;
  for (int64_t y = 0; y < grey->height; ++y) {
    const int64_t row = (box.top + y) * step;
    uint8_t* to = grey->data + y * grey->pitch;
    if (rgb) {
      const uint8_t* from = pixels.plane[0] + row * pixels.pitch[0] + box.left * step * 3;
      for (int64_t x = 0; x < grey->width; ++x, from += step * 3)
        to[x] = static_cast<uint8_t>((from[0] + from[1] + from[2]) / 3);
    } else {
      pixels::LoadRow(pixels, 0, box.left * step, row, step, grey->width, to);
    }
  }
  return kOk;
}

Result corvane::FollowEdges(TMemHandle memory, const BK_Plane& guide, BK_Plane* mask, int64_t radius, int64_t subsample,
                            float eps) {
  BK_Image guide_view = {}, mask_view = {};
  BK_PlaneAsGrayImage(&guide, &guide_view);
  BK_PlaneAsGrayImage(mask, &mask_view);
  return BK_GuidedFilter(memory, &guide_view, &mask_view, &mask_view, static_cast<int32_t>(radius),
                         static_cast<int32_t>(subsample), eps);
}
