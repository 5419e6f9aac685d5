#include "features/skin/smoothing/detail_layers.h"

#include <algorithm>
#include <array>

#include "features/skin/smoothing/edge_rows.h"
#include "features/skin/smoothing/edge_smooth.h"
#include "kit/buffer.h"
#include "kit/fast_math.h"
#include "kit/guided_filter.h"
#include "kit/resize.h"
#include "platform/saturate.h"

using namespace skin_soften;

namespace {

// How much of the detail a pixel gets: nothing in black, all of it from half brightness on.
std::array<int32_t, 256> DetailShare() {
  std::array<int32_t, 256> share;
  for (int i = 0; i < 256; ++i) {
    const float x = std::min(2.0f * static_cast<float>(i) / 255.0f, 1.0f);
    share[i] = SaturatingTruncate<int32_t>(255.0f * BK_FastPow(x, 0.5f) + 0.5f);
  }
  return share;
}

int64_t ReducedBy(int64_t radius) { return radius >= 4 ? 4 : radius == 3 ? 2 : radius; }

}  // namespace

Result SkinSoften_EnhanceDetail(TMemHandle memory, const BK_Plane* weight, BK_Plane* luma, int64_t radius,
                                int64_t level) {
  if (luma == nullptr || radius < 1) return kErrorInvalidArgument;
  if (level < 1 || luma->width <= 2 * radius + 1 || luma->height <= 2 * radius + 1) return kOk;
  OwnedPlane smooth(memory, luma->width, luma->height);
  if (!smooth) return kErrorNoMemory;
  const Result result = SkinSoften_EdgeSmooth(memory, nullptr, weight, luma, smooth.get(), radius, ReducedBy(radius),
                                              100, 2000.0f, kGainVariance);
  if (result != kOk) return result;

  const int32_t gain = std::min(static_cast<int32_t>(level * 255 / 100) * 3 / 4, 255);
  const std::array<int32_t, 256> share = DetailShare();
  for (int64_t y = 0; y < luma->height; ++y) {
    uint8_t* row = luma->data + y * luma->pitch;
    const uint8_t* smooth_row = smooth->data + y * smooth->pitch;
    for (int64_t x = 0; x < luma->width; ++x) {
      const int32_t p = row[x], detail = ((p - smooth_row[x]) * gain) >> 8;
      row[x] = static_cast<uint8_t>(std::clamp(p + ((share[p] * detail) >> 8), 0, 255));
    }
  }
  return kOk;
}

Result SkinSoften_BrightLayer(TMemHandle memory, const BK_Plane* luma, BK_Plane* out, int64_t radius, int64_t level) {
  if (luma->width != out->width || luma->height != out->height) return kErrorInvalidArgument;
  BK_CopyRows(out->data, out->pitch, luma->data, luma->pitch, luma->width, luma->height);
  BK_Image grey = {};
  BK_PlaneAsGrayImage(out, &grey);
  if (const Result result = BK_BrightenByCurve(memory, nullptr, &grey, 100)) return result;

  OwnedPlane smooth(memory, out->width, out->height);
  if (!smooth) return kErrorNoMemory;
  BK_CopyRows(smooth->data, smooth->pitch, out->data, out->pitch, out->width, out->height);
  const Result result = SkinSoften_EdgeSmooth(memory, nullptr, nullptr, out, smooth.get(), radius,
                                              std::min<int64_t>(radius, 4), 100, 1000.0f, kGainVariance);
  if (result != kOk) return result;
  const int32_t gain = static_cast<int32_t>(level * 196 / 100);
  for (int64_t y = 0; y < out->height; ++y) {
    uint8_t* row = out->data + y * out->pitch;
    const uint8_t* smooth_row = smooth->data + y * smooth->pitch;
    for (int64_t x = 0; x < out->width; ++x) {
      const int32_t lift = std::clamp(((row[x] - smooth_row[x]) * gain) >> 8, -10, 10);
      row[x] = static_cast<uint8_t>(std::clamp(row[x] + lift, 0, 255));
    }
  }
  return kOk;
}

Result SkinSoften_GuidedSmoothLuma(TMemHandle memory, const BK_Plane* guide, const BK_Plane* mask, BK_Plane* luma,
                                   int64_t radius, int64_t level) {
  if (guide->width != luma->width || guide->height != luma->height) return kErrorInvalidArgument;
  OwnedPlane resized;
  if (mask->width != luma->width || mask->height != luma->height) {
    resized = OwnedPlane(memory, luma->width, luma->height);
    if (!resized) return kErrorNoMemory;
    if (const Result result = BK_ResizePlane(memory, nullptr, mask, resized.get(), 2)) return result;
    mask = resized.get();
  }
  const BK_Buffer guide_view = BK_PlaneToBuffer(guide);
  BK_Buffer view = BK_PlaneToBuffer(luma);
  return BK_FastGuidedFilterB(memory, &guide_view, mask, &view, &view, radius, 1, level, 20.1f);
}
