#include "makeup/irises.h"

#include <algorithm>
#include <cmath>

#include "kit/fast_math.h"
#include "platform/saturate.h"

namespace {

constexpr int32_t kFarthest = 1 << 24;  // floats hold every whole number up to here

MkPoint CentreOf(const IrisCircle& circle) {
  return {static_cast<float>(std::clamp(circle.x, -kFarthest, kFarthest)),
          static_cast<float>(std::clamp(circle.y, -kFarthest, kFarthest))};
}

// The masks belong to the circles before, or to eyes that have moved since.
void ForgetRegions(MakeupContext* context) {
  for (OwnedMask& region : context->irisRegions) region = {};
}

MkFixedTransform AlongEyes(const MkRect rects[2]) {
  constexpr auto kHalfTurn = static_cast<float>(M_PI);
  const auto middle = [](const MkRect& rect) {
    return MkPoint{(static_cast<float>(rect.left) + static_cast<float>(rect.right)) / 2,
                   (static_cast<float>(rect.top) + static_cast<float>(rect.bottom)) / 2};
  };
  const MkPoint way = middle(rects[1]) - middle(rects[0]);
  float angle = way.y > 0 ? kHalfTurn / 2 : 1.5f * kHalfTurn;
  if (way.x != 0) angle = BK_FastAtan(way.y / way.x) + (way.x < 0 ? kHalfTurn : 0);
  if (angle < 0) angle += 2 * kHalfTurn;
  MkFixedTransform along;
  along.sin = static_cast<int64_t>(BK_FastSin(angle) * 65536);
  along.cos = static_cast<int64_t>(BK_FastCos(angle) * 65536);
  return along;
}

// In the frame, between the lids.
Result Search(MakeupContext* context) {
  irisdetect::Eye eyes[2];
  for (int eye = 0; eye < 2; ++eye) {
    for (int i = 0; i < 4; ++i)
      eyes[eye].points[i] = {SaturatingTruncate<int32_t>(context->eyeQuads[eye][i].x),
                             SaturatingTruncate<int32_t>(context->eyeQuads[eye][i].y)};
    eyes[eye].mask = *context->eyeMasks[eye];
  }
  irisdetect::Circle found[2];
  TRY(QIRIS_LocateIrises(context->mem, context->pool, kit::PixelsOf(context->frame), eyes, found));
  ForgetRegions(context);
  for (int eye = 0; eye < 2; ++eye) {
    context->irisCircles.centre[eye] = {static_cast<float>(found[eye].x), static_cast<float>(found[eye].y)};
    context->irisCircles.radius[eye] = found[eye].radius;
  }
  context->irisCircles.known = true;
  return kOk;
}

irisdetect::Circle CircleOf(const MakeupContext& context, int eye) {
  const MkPoint centre = context.irisCircles.centre[eye];
  return {static_cast<int32_t>(centre.x), static_cast<int32_t>(centre.y),
          static_cast<int32_t>(context.irisCircles.radius[eye])};
}

constexpr VersionInfo kVersion = {0, 2, 0, 18, "Irises 2.0.0.18", "2026", "Belvista irises"};

}  // namespace

const VersionInfo* QIRIS_GetVersion() { return &kVersion; }

Result QIRIS_SetEyeInfo(MakeupContext* context, const IrisCircle* left, const IrisCircle* right) {
  if (context == nullptr) return kErrorInvalidArgument;
  auto& circles = context->irisCircles;
  if (left == nullptr || right == nullptr || left->radius < 1 || right->radius < 1) {
    circles = {};
    return kOk;
  }
  const IrisCircle* const given[2] = {left, right};
  const int64_t largest = std::max(context->frame.width, context->frame.height);
  if (left->radius > largest || right->radius > largest) return kErrorInvalidArgument;
  for (int eye = 0; eye < 2; ++eye) {
    const MkPoint centre = CentreOf(*given[eye]), last = circles.centre[eye];
    if (!circles.known || centre.x != last.x || centre.y != last.y || circles.radius[eye] != given[eye]->radius)
      ForgetRegions(context);
    circles.centre[eye] = centre;
    circles.radius[eye] = given[eye]->radius;
  }
  circles.known = true;
  return kOk;
}

Result QIRIS_FindCircles(MakeupContext* context, IrisCircle* first, IrisCircle* second) {
  if (context == nullptr || context->frame.plane[0] == nullptr) return kErrorInvalidArgument;
  context->eyeTransforms[0] = {};
  context->eyeTransforms[1] = AlongEyes(context->eyeRects);
  Result result = context->faceValid != 0 ? MK_GetEyeMasks(context, nullptr, nullptr) : Result(kOk);
  if (result == kOk && !context->irisCircles.known) result = Search(context);
  IrisCircle* const out[2] = {first, second};
  for (int eye = 0; eye < 2; ++eye)
    if (const irisdetect::Circle circle = CircleOf(*context, eye); context->irisCircles.known && out[eye] != nullptr)
      *out[eye] = {circle.x, circle.y, circle.radius};
  return result;
}

Result QIRIS_Detect(MakeupContext* context, MkMask* first, MkMask* second) {
  TRY(QIRIS_FindCircles(context, nullptr, nullptr));
  OwnedMask(&regions)[2] = context->irisRegions;
  if (!regions[0] || !regions[1]) {
    OwnedMask discs[2];
    for (int eye = 0; eye < 2; ++eye)
      TRY(QIRIS_CutIrisDisc(context->mem, CircleOf(*context, eye), *context->eyeMasks[eye], &discs[eye]));
    std::move(discs, discs + 2, regions);
  }
  if (first != nullptr) *first = *regions[0];
  if (second != nullptr) *second = *regions[1];
  return kOk;
}
