#include "features/eyes/eye_region.h"

#include <algorithm>

#include "kit/box_mean.h"
#include "kit/convert.h"
#include "kit/fast_math.h"
#include "kit/mask.h"
#include "kit/resize.h"
#include "kit/shapes.h"
#include "makeup/context.h"
#include "platform/saturate.h"

namespace eyes {

Iris IrisOf(const CorvaneContext& context, int64_t face, int eye) {
  if (context.eye_records == nullptr) return {};
  const CorvaneEyeRecord& record = context.eye_records[face];
  return eye == 0 ? Iris{{record.x0, record.y0}, record.radius0} : Iris{{record.x1, record.y1}, record.radius1};
}

int64_t FadedLevel(int64_t level, int64_t dark_level, float reach) {
  if (dark_level <= 0) return level;
  return SaturatingTruncate<int32_t>(static_cast<float>(level) * BK_FastExp(-static_cast<float>(dark_level) / reach));
}

int64_t SeenLevel(int64_t level, const CorvaneContext& context, int64_t eye) {
  return level * context.makeup->eyeOpen[eye] / 256;
}

EyeRegion CutEye(const BK_Image& frame, const MkMask& mask, Iris iris) {
  const MkMask seen = kit::Clip(mask, frame.width - 1, frame.height - 1);
  const kit::Rect rect = {(seen.rect.left + 3) & ~3, (seen.rect.top + 1) & ~1, seen.rect.right & ~3,
                          seen.rect.bottom & ~1};
  EyeRegion eye;
  if (kit::RectIsEmpty(rect)) return eye;
  eye.rect = rect;
  eye.view = PartOf(frame, rect);
  eye.mask.data = seen.data + (rect.top - seen.rect.top) * seen.pitch + rect.left - seen.rect.left;
  eye.mask.pitch = seen.pitch;
  eye.mask.width = eye.view.width;
  eye.mask.height = eye.view.height;
  eye.iris = {{iris.centre.x - rect.left, iris.centre.y - rect.top}, iris.radius};
  return eye;
}

EyeColours::EyeColours(TMemHandle memory, const BK_Image& view)
    : view_(view),
      yuv_(memory, kKitYuv, view.width, view.height),
      changed_(memory, kKitYuv, view.width, view.height),
      bgr_(memory, kKitBgrPlanes, view.width, view.height) {}

Result EyeColours::Read() {
  if (!yuv_ || !changed_ || !bgr_) return kErrorNoMemory;
  BK_DownscaleImage(&view_, yuv_.get(), 1, 1);
  return BK_ConvertImage(yuv_.get(), bgr_.get());
}

Result EyeColours::WriteBack(const BK_Plane& weight) {
  TRY(BK_ConvertImage(bgr_.get(), changed_.get()));
  for (int64_t y = 0; y < weight.height; ++y) {
    const uint8_t* weights = weight.data + y * weight.pitch;
    const uint8_t* from = changed_->buffer + y * changed_->pitch[0];
    uint8_t* to = yuv_->buffer + y * yuv_->pitch[0];
    for (int64_t x = 0; x < weight.width; ++x, from += 3, to += 3)
      if (weights[x] != 0) std::copy_n(from, 3, to);
  }
  BK_DownscaleImage(yuv_.get(), &view_, 1, 1);
  return kOk;
}

BK_Plane EyeColours::Plane(int channel) const {
  return {bgr_->plane[channel], bgr_->pitch[channel], bgr_->width, bgr_->height, {}};
}

Result IrisWeight(TMemHandle memory, const EyeRegion& eye, BK_Plane* out) {
  const int64_t radius = eye.iris.radius, shrink = std::clamp<int64_t>(radius / 6, 2, 5);
  BK_PlaneFill(out, 0);
  if (std::min(out->width, out->height) <= 2 * shrink) return kOk;
  BK_FillDisc(out->data, out->pitch, out->width, out->height, eye.iris.centre, radius, 255);
  const int64_t soft = radius >= 24 ? radius >> 3 : 2;
  TRY(BK_BoxMean8(memory, out->data, static_cast<int32_t>(out->pitch), static_cast<int32_t>(out->width),
                  static_cast<int32_t>(out->height), out->data, static_cast<int32_t>(soft)));
  for (int64_t y = 0; y < out->height; ++y) {
    const uint8_t* mask = eye.mask.data + y * eye.mask.pitch;
    uint8_t* weight = out->data + y * out->pitch;
    for (int64_t x = 0; x < out->width; ++x) weight[x] = static_cast<uint8_t>(mask[x] * weight[x] / 255);
  }
  return BK_ErodeSquare(memory, out, out, 2 * shrink + 1, true);
}

}  // namespace eyes
