#include "skinmask/context.h"

#include <algorithm>

const VersionInfo* SkinMask_GetVersion() {
  static constexpr VersionInfo version = {
      12523, 2, 0, 33, "Belvista skin mask 2.0.12523.33", "09/19/2019", "Part of the Belvista face beauty library"};
  return &version;
}

Result SkinMask_Create(TMemHandle memory, SkinMaskContext** out) {
  SkinMaskContext* context = Make<SkinMaskContext>(memory).release();
  if (context == nullptr) return kErrorNoMemory;
  context->memory = memory;
  const Result result = BK_ThreadsInit(memory, &context->pool);
  if (result != kOk) {
    SkinMask_Destroy(context);
    return result;
  }
  *out = context;
  return kOk;
}

void SkinMask_Destroy(SkinMaskContext* context) {
  if (context == nullptr) return;
  if (context->pool != nullptr) BK_ThreadsUninit(context->pool);
  Unmake(context->memory, context);
}

namespace skinmask {

Result CheckMask(const pixels::View& frame, const SkinMaskPlane& mask, bool exact_pitch) {
  if (mask.width < 1 || mask.height < 1) return kSkinMaskWrongMask;
  if (frame.width / mask.width != frame.height / mask.height) return kSkinMaskWrongMask;
  const bool fits = exact_pitch ? mask.pitch == BK_Align4(mask.width) : mask.pitch >= mask.width;
  return fits ? Result(kOk) : kSkinMaskWrongMask;
}

Result LendMask(SkinMaskContext* context, int64_t width, int64_t height, SkinMaskPlane* mask) {
  if (width < 1 || height < 1) return kErrorInvalidArgument;
  context->own_mask.reset();
  context->own_mask = MemBlock<uint8_t>::Zeroed(context->memory, BK_Align4(width) * height);
  if (!context->own_mask) return kErrorNoMemory;
  *mask = {context->own_mask.get(), static_cast<int32_t>(BK_Align4(width)), static_cast<int32_t>(width),
           static_cast<int32_t>(height)};
  return kOk;
}

Result LendMaskForFaces(SkinMaskContext* context, int64_t width, int64_t height, int64_t face_width,
                        SkinMaskPlane* mask) {
  const float factor = std::max(static_cast<float>(face_width) / 70, 1.0f);
  return LendMask(context, static_cast<int64_t>(static_cast<float>(width) / factor),
                  static_cast<int64_t>(static_cast<float>(height) / factor), mask);
}

void ClearMask(const SkinMaskPlane& mask) { TMemSet(mask.data, 0, int64_t{mask.pitch} * mask.height); }

}  // namespace skinmask
