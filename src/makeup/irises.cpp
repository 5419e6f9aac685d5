#include "makeup/irises.h"

#include <algorithm>
#include <cmath>

#include "kit/fast_math.h"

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

Result CutDisc(const MakeupContext& context, int eye, OwnedMask* out) {
  const MkPoint centre = context.irisCircles.centre[eye];
  const auto x = static_cast<int32_t>(centre.x), y = static_cast<int32_t>(centre.y);
  const auto r = static_cast<int32_t>(context.irisCircles.radius[eye]);
  const MkRect box = {x - r, y - r, x + r + 1, y + r + 1};
  OwnedMask disc(context.mem, &box);
  if (!disc) return kErrorNoMemory;
  if (context.eyeMasks[eye]) MK_CopyMaskOverlap(context.eyeMasks[eye].get(), disc.get());
  for (int64_t dy = -r; dy <= r; ++dy)
    for (int64_t dx = -r; dx <= r; ++dx)
      if (dx * dx + dy * dy > int64_t{r} * r) disc->data[(dy + r) * disc->pitch + dx + r] = 0;
  *out = std::move(disc);
  return kOk;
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
  circles.known = circles.given = true;
  return kOk;
}

Result QIRIS_FindCircles(MakeupContext* context, IrisCircle* first, IrisCircle* second) {
  if (context == nullptr || context->frame.plane[0] == nullptr) return kErrorInvalidArgument;
  context->eyeTransforms[0] = {};
  context->eyeTransforms[1] = AlongEyes(context->eyeRects);
  Result result = context->faceValid != 0 ? MK_GetEyeMasks(context, nullptr, nullptr) : Result(kOk);
  const auto& circles = context->irisCircles;
  if (!circles.known) return result == kOk ? Result(kFirstIrisMissing + kSecondIrisMissing) : result;
  IrisCircle* const out[2] = {first, second};
  for (int eye = 0; eye < 2; ++eye)
    if (out[eye] != nullptr)
      *out[eye] = {static_cast<int32_t>(circles.centre[eye].x), static_cast<int32_t>(circles.centre[eye].y),
                   circles.radius[eye]};
  return result;
}

Result QIRIS_Detect(MakeupContext* context, MkMask* first, MkMask* second) {
  TRY(QIRIS_FindCircles(context, nullptr, nullptr));
  OwnedMask(&regions)[2] = context->irisRegions;
  if (!regions[0] || !regions[1]) {
    OwnedMask discs[2];
    for (int eye = 0; eye < 2; ++eye) TRY(CutDisc(*context, eye, &discs[eye]));
    std::move(discs, discs + 2, regions);
  }
  if (first != nullptr) *first = *regions[0];
  if (second != nullptr) *second = *regions[1];
  return kOk;
}
