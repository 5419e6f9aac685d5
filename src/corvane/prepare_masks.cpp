// The masks of a frame, built once and shared by all features.
#include <algorithm>

#include "corvane/store.h"
#include "kit/box_mean.h"
#include "kit/fast_math.h"
#include "kit/histogram.h"
#include "kit/mask.h"
#include "platform/saturate.h"

namespace {

constexpr int64_t kSmoothingWindow = 8;

// Views into one block, all of zeros. The block stays from frame to frame while the masks keep their size.
bool AllocateMasks(CorvaneContext* context, const BK_Image& image) {
  const int64_t width = image.width / context->work_scale, height = image.height / context->work_scale;
  const int64_t pitch = BK_Align4(width);
  const int64_t plane_bytes = std::max<int64_t>((pitch * height + 63) / 64 * 64, 64);
  const int64_t bytes = plane_bytes * (4 + context->face_count);
  MemBlock<uint8_t>& block = context->store->masks;
  if (block.size() != bytes) {
    block.reset();
    block = MemBlock<uint8_t>(context->mem_mgr, bytes);
  }
  if (!block) return false;
  TMemSet(block.get(), 0, bytes);
  uint8_t* next = block.get();
  const auto take = [&](BK_Plane* plane) {
    *plane = {};
    plane->data = next;
    plane->pitch = pitch;
    plane->width = width;
    plane->height = height;
    next += plane_bytes;
  };
  take(&context->skin_mask);
  take(&context->copy_mask);
  take(&context->net_mask);
  take(&context->body_mask);
  for (int64_t i = 0; i < context->face_count; ++i) take(&context->face_planes[i]);
  return true;
}

void WholeRect(BK_Plane* plane) {
  plane->rect = {0, 0, static_cast<int32_t>(plane->width), static_cast<int32_t>(plane->height)};
}

Result SmoothMasks(CorvaneContext* context) {
  const auto smooth = [&](BK_Plane* plane) {
    return BK_SmoothMaskRect(context->mem_mgr, plane, plane, kSmoothingWindow);
  };
  const int64_t filled_planes = context->face_planes_valid ? context->face_count : 0;
  for (int64_t i = 0; i < filled_planes; ++i) {
    TRY(smooth(&context->face_planes[i]));
  }
  TRY(smooth(&context->copy_mask));
  const uint64_t segmented = kCorvaneFaceless | kCorvaneGuidedMask;
  if (context->face_count < 1 && (context->mode & segmented) != segmented) return kOk;
  return smooth(&context->skin_mask);
}

Result BuildMasks(CorvaneContext* context, const BK_Image& image) {
  BK_FacePoints95 points[corvane::kMaxFaces];
  const bool with_points = context->face_landmarks != nullptr;
  for (int64_t i = 0; with_points && i < context->face_count; ++i) {
    points[i] = {};
    if (const auto landmarks = corvane::FullLandmarks(*context, i); landmarks != nullptr) {
      BK_ToFacePoints95(landmarks, &points[i]);
      points[i].count = 95;
    }
  }
  if (context->face_count < 1) WholeRect(&context->skin_mask);
  Result result =
      BK_BuildSkinMask(context->mem_mgr, context->skin_mask_ctx, &image, context->face_rects, context->face_count,
                       context->face_roll, with_points ? points : nullptr, context->work_scale, context->work_scale,
                       &context->copy_mask, &context->skin_mask, &context->net_mask, context->face_planes,
                       context->mode, &context->face_planes_valid, &context->segmentation);
  if (result != kOk) return result;
  if (with_points && !(context->mode & kCorvaneFaceless)) {
    corvane::FillFacePoints(*context, points);
    for (int64_t i = 0; i < context->face_count; ++i) {
      TRY(corvane::FadeNeck(context->mem_mgr, points[i], context->work_scale, image.width, image.height,
                            &context->skin_mask));
    }
  }
  result = SmoothMasks(context);
  if (result != kOk) return result;
  TRY(BK_PlaneCopy(&context->skin_mask, &context->body_mask));
  for (int64_t i = 0; context->face_planes_valid && i < context->face_count; ++i) {
    BK_MaskSubtract(&context->body_mask, &context->face_planes[i], &context->body_mask);
  }
  return kOk;
}

EngineImage GreyView(const BK_Plane& plane) {
  EngineImage view = {};
  view.width = static_cast<int32_t>(plane.width);
  view.height = static_cast<int32_t>(plane.height);
  view.pitch[0] = static_cast<int32_t>(plane.pitch);
  view.buffer = plane.data;
  return view;
}

}  // namespace

int64_t corvane::WorkScale(int64_t width, int64_t height, int64_t target) {
  int64_t scale = 2;
  while (width * height / (scale * scale) > target) scale *= 2;
  // Few rows or columns: the skin-mask component wants the mask's sides to be the picture's, divided exactly so.
  const auto fits = [&](int64_t side) { return side / scale > 0 && side / (side / scale) == scale; };
  while (scale > 2 && !(fits(width) && fits(height))) scale /= 2;
  return scale;
}

void Corvane_ChooseWorkScale(int64_t width, int64_t height, CorvaneContext* context) {
  if (context == nullptr) return;
  context->work_scale = corvane::WorkScale(width, height, context->mode & kCorvaneVideo ? 32768 : 524288);
}

Result Corvane_PrepareMasks(CorvaneContext* context, MakeupContext* makeup, const EngineImage* image,
                            EngineImage* skin_view, EngineImage* net_view) {
  if (context == nullptr) return kErrorInvalidArgument;
  if (context->face_count < 1 && !(context->mode & corvane::kFacelessModes)) return kErrorNoFaceForMasks;
  if (makeup != nullptr) context->makeup = makeup;
  Result& result = context->store->masks_result;
  if (context->skin_mask.data == nullptr) {
    BK_Image frame = image != nullptr ? BK_ImageFromEngineDesc(image) : context->image;
    result = BK_NormalizeImage(&frame);
    if (result != kOk) return result;
    Corvane_ChooseWorkScale(frame.width, frame.height, context);
    result = AllocateMasks(context, frame) ? BuildMasks(context, frame) : Result(kErrorNoMemory);
  }
  if (skin_view != nullptr) *skin_view = GreyView(context->skin_mask);
  if (net_view != nullptr) *net_view = GreyView(context->net_mask);
  return result;
}

Result Corvane_MeasureBrightness(CorvaneContext* context, const EngineImage* image, int64_t* out) {
  if (context == nullptr) return kErrorInvalidArgument;
  if (context->dark_level >= 0) {
    if (out != nullptr) *out = context->dark_level;
    return kOk;
  }
  BK_Image frame = image != nullptr ? BK_ImageFromEngineDesc(image) : context->image;
  TRY(BK_NormalizeImage(&frame));
  uint32_t histogram[256];
  TRY(BK_ImageHistogram(&frame, histogram));
  uint64_t total = 0;
  for (const uint32_t count : histogram) total += count;
  // The luma below which a thousandth of the picture lies.
  int64_t darkest = 0;
  uint64_t below = 0;
  for (int64_t i = 0; i < 256; ++i) {
    below += histogram[i];
    if (below * 1000 > total) {
      darkest = i;
      break;
    }
  }
  int64_t level = darkest < 8 ? 0 : 100;
  if (darkest >= 8 && darkest <= 60) {
    level = SaturatingTruncate<int64_t>(BK_FastPow(static_cast<float>(darkest - 8) / 52.0f, 0.75f) * 100.0f);
  }
  if (context->mode & kCorvaneVideo) {
    if (context->dark_level_prev >= 0) level = (level + context->dark_level_prev + 1) >> 1;
    context->dark_level_prev = level;
  }
  context->dark_level = level;
  if (out != nullptr) *out = level;
  return kOk;
}
