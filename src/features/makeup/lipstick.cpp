// Lipstick: light on the lips first, then their colour, which takes the light's hue along.
#include <algorithm>

#include "features/makeup/lips.h"
#include "features/makeup/makeup.h"
#include "kit/mask.h"
#include "makeup/blend.h"
#include "makeup/lip_highlight.h"
#include "makeup/setters.h"
#include "platform/saturate.h"

namespace makeup {

Result CopyLipMask(MakeupContext* context, const MkImage& frame, OwnedMask* out) {
  *out = {};
  MkMask lips = {};
  TRY(MK_GetLipMask(context, &lips));
  const MkRect whole = {0, 0, frame.width, frame.height};
  const MkRect inside = BK_RectIntersect(&lips.rect, &whole);
  if (inside.left >= inside.right || inside.top >= inside.bottom) return kOk;
  *out = OwnedMask(context->mem, &inside);
  if (!*out) return kErrorNoMemory;
  MK_CopyMaskOverlap(&lips, out->get());
  return kOk;
}

namespace {

constexpr int kErrorMaskShape = -1000;  // a face mask whose sides are reduced differently

Result DrawGloss(MakeupContext* context, MkImage* frame, const MkMask& lips) {
  const int64_t strength = context->lips.lipstickGlossLevel * 256 / 100;
  const MkPoint &upper = context->mouthInner[1], &lower = context->mouthInner[3];
  const MkPoint opening = {(upper.x + lower.x) / 2, (upper.y + lower.y) / 2};
  OwnedMask highlight;
  TRY(MK_LipHighlightMask(context->mem, frame, opening, &lips, strength, &context->lips.gloss, &highlight));
  MK_BlendColor(frame, highlight.get(), 0xFFFFFF, strength, MK_BLEND_NORMAL);
  return kOk;
}

// ---- How bright the face is ---------------------------------------------------------------------------------------

// From eye to eye and down to the mouth.
MkRect MiddleOfFace(const MakeupContext& context, const MkImage& frame) {
  if (context.faceValid == 0) return {};
  const auto between = [](const MkPoint& a, const MkPoint& b) { return MkPoint{(a.x + b.x) / 2, (a.y + b.y) / 2}; };
  const MkPoint centres[3] = {between(context.eyeQuads[0][0], context.eyeQuads[0][2]),
                              between(context.eyeQuads[1][0], context.eyeQuads[1][2]),
                              between(context.mouthOuter[0], context.mouthOuter[2])};
  const auto [left, right] = std::minmax({centres[0].x, centres[1].x, centres[2].x});
  const auto [top, bottom] = std::minmax({centres[0].y, centres[1].y, centres[2].y});
  const auto inside = [](float value, int32_t size) {
    return std::clamp(SaturatingTruncate<int32_t>(value), 0, std::max(size - 1, 0));
  };
  return {inside(left, frame.width), inside(top, frame.height), inside(right, frame.width),
          inside(bottom, frame.height)};
}

// The frame's mean luma at every step-th pixel of `grid`, weighted by the mask unless it is null. Formats that lipstick
// doesn't recolour count as black, which leaves them a tenth of it.
int64_t MeanLuma(const MkImage& frame, const MkPlane* mask, const MkRect& grid, int64_t step) {
  constexpr uint32_t kMeasured[] = {MK_FMT_NV21, MK_FMT_NV12, MK_FMT_YUYV, MK_FMT_I420};
  if (std::find(std::begin(kMeasured), std::end(kMeasured), frame.format) == std::end(kMeasured)) return 0;
  int64_t sum = 0, weights = 0;
  for (int64_t y = grid.top; y < grid.bottom; ++y)
    for (int64_t x = grid.left; x < grid.right; ++x) {
      const int64_t weight = mask != nullptr ? mask->data[y * mask->pitch + x] : 1;
      if (weight == 0) continue;
      sum += weight * MK_GetLuma(&frame, x * step, y * step);
      weights += weight;
    }
  return weights > 0 ? sum / weights : 0;
}

// The level, lower on dark faces.
Result AdaptLevel(const MakeupContext& context, const MkImage& frame, int64_t* level) {
  constexpr int64_t kBright = 150;
  const MkRect face = MiddleOfFace(context, frame);
  const bool has_face = face.left < face.right && face.top < face.bottom;
  const MkPlane& mask = *context.faceMask;
  int64_t step = 0;
  if (context.faceMask && mask.width > 0 && mask.height > 0) {
    step = frame.width / mask.width;
    if (step != frame.height / mask.height) return kErrorMaskShape;
  }
  int64_t brightness;
  if (step > 0) {
    const auto width = static_cast<int32_t>(mask.width), height = static_cast<int32_t>(mask.height);
    const auto k = static_cast<int32_t>(step);
    const MkRect grid = {face.left / k, face.top / k, std::min(face.right / k, width),
                         std::min(face.bottom / k, height)};
    brightness = MeanLuma(frame, &mask, has_face ? grid : MkRect{0, 0, width, height}, step);
  } else if (has_face) {
    const int32_t k = std::max((face.right - face.left) / 16, 1);
    brightness = MeanLuma(frame, nullptr, {face.left / k, face.top / k, face.right / k, face.bottom / k}, k);
  } else {
    return kOk;
  }
  if (brightness < kBright) *level = *level * (brightness + 16) / (kBright + 16);
  return kOk;
}

Result ApplyLipstick(MakeupContext* context, MkImage frame) {
  OwnedMask lips;
  TRY(CopyLipMask(context, frame, &lips));
  if (!lips) return kOk;
  if (context->lips.lipstickGlossLevel > 0) TRY(DrawGloss(context, &frame, *lips));
  int64_t level = context->lips.lipstickLevel;
  TRY(AdaptLevel(*context, frame, &level));
  if (level > 0) MK_BlendColor(&frame, lips.get(), context->lips.lipstickColour, level * 256 / 100, MK_BLEND_HSV);
  return kOk;
}

constexpr VersionInfo kVersion = {0, 1, 2, 24, "Lipstick 1.2.0.24", "2026", "Belvista lipstick"};
using Lips = decltype(MakeupContext::lips);

}  // namespace
}  // namespace makeup

const VersionInfo* Lip_GetLipstickVersion() { return &makeup::kVersion; }

Result Lip_SetLipstickLevel(MakeupContext* context, int64_t level) {
  return makeup::Set(context, &MakeupContext::lips, &makeup::Lips::lipstickLevel, level);
}
Result Lip_SetLipstickLevel2(MakeupContext* context, int64_t level) {
  return makeup::Set(context, &MakeupContext::lips, &makeup::Lips::lipstickGlossLevel, level);
}
Result Lip_SetLipstickValue(MakeupContext* context, int64_t value) {
  return makeup::Set(context, &MakeupContext::lips, &makeup::Lips::lipstickValue, value);
}
Result Lip_SetLipstickColor(MakeupContext* context, uint32_t colour) {
  return makeup::Set(context, &MakeupContext::lips, &makeup::Lips::lipstickColour, colour);
}

Result Lip_SetModeFlag(MakeupContext* context, int64_t flag) {
  if (context == nullptr) return kErrorInvalidArgument;
  if (flag != context->lipMode) context->lipMask = {};
  context->lipMode = flag;
  return kOk;
}

Result Lip_SetMaterialImage(MakeupContext* context, const MakeupTemplate* material) {
  if (context == nullptr || material == nullptr) return kErrorInvalidArgument;
  if (context->mouthKind == 0) return kErrorNoFaceSet;
  TRY(makeup::SetTemplate(&context->lips.material, material));
  context->lipMask = {};
  return kOk;
}

Result Lip_ProcessLipstick(MakeupContext* context, ImageDesc* image) {
  if (context == nullptr || image == nullptr) return kErrorInvalidArgument;
  if (context->mouthKind == 0) return kErrorNoFaceSet;
  const auto& lips = context->lips;
  if (lips.lipstickLevel < 1 && lips.lipstickGlossLevel <= 0 && lips.lipstickValue <= 0) return kOk;
  return makeup::ApplyLipstick(context, MK_ToInternalImage(image));
}
