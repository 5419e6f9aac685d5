// The mean luma of the largest face, or of a picture without one. Its darkest pixels, up to 8 per cent, don't count.
#include <algorithm>

#include "corvane/corvane.h"
#include "corvane/landmark_masks.h"
#include "corvane/store.h"
#include "face/landmarks.h"
#include "kit/mask.h"
#include "platform/saturate.h"

namespace {

constexpr uint32_t kUnknownBrightness = 140;

int64_t SampleStep(const BK_Image& image) {
  constexpr int64_t kMostSamples = 48000;
  int64_t step = 1;
  while ((image.width / step) * (image.height / step) > kMostSamples) ++step;
  return step;
}

// The box is given in samples. `inside` (may be null) has one pixel for each sample of the whole picture.
Result MeasureBrightness(TMemHandle memory, const BK_Image& image, const corvane::Box& box, int64_t step,
                         const BK_Plane* inside, uint32_t* out) {
  if (box.IsEmpty()) return kOk;
  OwnedPlane luma(memory, box.Width(), box.Height());
  if (!luma) return kErrorNoMemory;
  TRY(corvane::BK_GreyCrop(image, box, step, luma.get()));
  uint64_t histogram[256] = {}, total = 0;
  for (int64_t y = 0; y < luma->height; ++y) {
    const uint8_t* row = luma->data + y * luma->pitch;
    const uint8_t* mask = inside != nullptr ? inside->data + (y + box.top) * inside->pitch + box.left : nullptr;
    for (int64_t x = 0; x < luma->width; ++x) {
      if (mask != nullptr && mask[x] == 0) continue;
      ++histogram[row[x]];
      ++total;
    }
  }
  int darkest = 0;
  uint64_t below = histogram[0];
  while (darkest < 255 && static_cast<double>(below) <= 0.08 * static_cast<double>(total)) {
    below += histogram[++darkest];
  }
  uint64_t sum = 0, count = 0;
  for (int i = darkest; i < 256; ++i) {
    sum += static_cast<uint64_t>(i) * histogram[i];
    count += histogram[i];
  }
  if (count > 0) *out = static_cast<uint32_t>(sum / count);
  return kOk;
}

Result BK_RectBrightness(TMemHandle memory, const BK_Image& image, const int32_t rect[4], uint32_t* out) {
  const int64_t step = SampleStep(image);
  corvane::Box box;
  box.left = std::max(rect[0], 0) / step;
  box.top = std::max(rect[1], 0) / step;
  box.right = std::min(rect[2], image.width) / step;
  box.bottom = std::min(rect[3], image.height) / step;
  return MeasureBrightness(memory, image, box, step, nullptr, out);
}

Result BK_PolygonBrightness(TMemHandle memory, const BK_Image& image, const float (*landmarks)[2], uint32_t* out) {
  constexpr int kContour = face::landmarks::kJaw.count;
  const int64_t step = SampleStep(image);
  OwnedPlane inside(memory, image.width / step, image.height / step);
  if (!inside) return kErrorNoMemory;
  BK_PlaneFill(inside.get(), 0);
  kit::Point points[kContour];
  for (int i = 0; i < kContour; ++i) {
    const auto at = [&](float value, int32_t side) {
      return SaturatingTruncate<int32_t>(std::clamp(value, 0.0f, static_cast<float>(side)) / static_cast<float>(step));
    };
    points[i] = {at(landmarks[i][0], image.width), at(landmarks[i][1], image.height)};
  }
  TRY(BK_FillPolygonMask(memory, inside.get(), points, kContour, 255));
  const kit::Rect& rect = inside->rect;
  const corvane::Box box = {rect.left, rect.top, rect.right, rect.bottom};
  return MeasureBrightness(memory, image, box, step, inside.get(), out);
}

}  // namespace

Result BK_EstimateFaceBrightness(TMemHandle memory, const BK_Image* image, const CorvaneFaceInput* faces,
                                 uint32_t* out) {
  if (image == nullptr || out == nullptr) return kErrorInvalidArgument;
  *out = kUnknownBrightness;
  const int64_t face = faces != nullptr ? std::max<int64_t>(corvane::LargestFace(faces->rects, faces->count), 0) : 0;
  if (faces == nullptr || faces->rects == nullptr || faces->count < 1) {
    const int32_t whole[4] = {0, 0, image->width, image->height};
    return BK_RectBrightness(memory, *image, whole, out);
  }
  if (faces->landmarks != nullptr && faces->landmarks[face].count == corvane::kLandmarks) {
    return BK_PolygonBrightness(memory, *image, faces->landmarks[face].points, out);
  }
  return BK_RectBrightness(memory, *image, faces->rects[face], out);
}
