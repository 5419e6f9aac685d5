#include "features/skin/eyebag/lift.h"

#include <algorithm>
#include <optional>

#include "features/skin/luma_view.h"
#include "features/skin/outcome.h"
#include "features/skin/regions.h"
#include "kit/fast_math.h"
#include "kit/guided_filter.h"
#include "kit/histogram.h"
#include "kit/mask.h"
#include "kit/resize.h"
#include "platform/saturate.h"

using skin::At;
using skin::ForPixels;

namespace depouch {
namespace {

// A mask and the part of the luma that it covers.
struct Region {
  OwnedPlane mask;
  BK_Plane luma;
};

// The lens between the lower lid and the cheek.
Result DrawOutline(TMemHandle memory, const Eye& eye, Outline* outline) {
  const BK_Point a = eye.Inner(), c = eye.Outer(), b = eye.lid;
  const auto below = [&](double share) { return TowardsCheek(eye, a, c, share); };
  const BK_Point lid_a = a + below(0.05), lid_c = c + below(0.05), cheek_a = a + below(0.35), cheek_c = c + below(0.35);
  const auto beyond = [&](BK_Point from, BK_Point to) -> BK_Point {
    return BK_Point{(from.x + to.x) / 2, (from.y + to.y) / 2} + TowardsCheek(eye, from, to, 0.5);
  };
  Result result = outline->AddCurve(memory, lid_a, b + below(0.05), lid_c, true);
  outline->Add(beyond(cheek_c, lid_c));
  if (result == kOk) result = outline->AddCurve(memory, cheek_c, b + below(0.4), cheek_a, true);
  outline->Add(beyond(lid_a, cheek_a));
  return result;
}

// An empty region for an eye without extent.
Result BuildRegion(TMemHandle memory, const Eye& eye, const BK_Image& image, const BK_Plane& luma, Region* out) {
  if (eye.IsEmpty()) return kOk;
  Outline outline(memory, image);
  if (!outline) return kErrorNoMemory;
  Result result = DrawOutline(memory, eye, &outline);
  if (result != kOk) return result;
  const BK_Rect box = skin::BoxOf(outline.used());
  if (BK_RectIsEmpty(box)) return kOk;
  const float margin = 0.2f * static_cast<float>(std::max(box.right - box.left, box.bottom - box.top));
  const auto near = [&](int32_t v) { return std::max(SaturatingTruncate<int32_t>(static_cast<float>(v) - margin), 0); };
  const auto far = [&](int32_t v, int32_t limit) {
    return std::min(SaturatingTruncate<int32_t>(static_cast<float>(v) + margin), limit);
  };
  const BK_Rect window = {near(box.left), near(box.top), far(box.right, outline.limits.right),
                          far(box.bottom, outline.limits.bottom)};
  if (BK_RectIsEmpty(window)) return kOk;

  out->mask = OwnedPlane(memory, window.right - window.left, window.bottom - window.top);
  if (!out->mask) return kErrorNoMemory;
  BK_PlaneFill(out->mask.get(), 0);
  for (BK_Point& p : outline.used()) p = p - BK_Point{window.left, window.top};
  result = BK_FillPolygonMask(memory, out->mask.get(), outline.points.get(), static_cast<int32_t>(outline.count), 250);
  out->luma = BK_PlaneSubView(&luma, window.left, window.top, window.right, window.bottom);
  if (result == kOk) result = ProtectDarkPixels(memory, out->luma, out->mask.get());
  if (result != kOk) return result;

  BK_Image guide = {}, mask = {};
  BK_PlaneAsGrayImage(&out->luma, &guide);
  BK_PlaneAsGrayImage(out->mask.get(), &mask);
  return BK_GuidedFilter(memory, &guide, &mask, &mask, (mask.width + mask.height) / 50, 2, 10.0f);
}

// Of the luma below the middle of the mask; nothing when there is none.
std::optional<int32_t> MeanOf(const Region& region) {
  if (!region.mask) return {};
  int64_t sum = 0, count = 0;
  ForPixels(*region.mask, [&](uint8_t& weight, int32_t x, int32_t y) {
    if (weight >= 128) sum += At(region.luma, x, y), ++count;
  });
  if (count == 0) return {};
  return static_cast<int32_t>(sum / count);
}

int32_t LiftFor(int32_t mean) {
  const float distance = static_cast<float>(mean - 120);
  if (mean >= 120 && mean <= 180) return 25;
  return SaturatingTruncate<int32_t>(25.0f * BK_FastExp(-distance * distance / (mean < 120 ? 5000.0f : 2450.0f)));
}

void Lift(const Region& region, int32_t lift, int64_t level) {
  const int32_t strength = static_cast<int32_t>(std::min<int64_t>(level * 255 / 100, 255));
  ForPixels(*region.mask, [&](uint8_t& weight, int32_t x, int32_t y) {
    uint8_t& luma = At(region.luma, x, y);
    const int32_t lifted = lift + ((luma * (255 - lift)) >> 8), alpha = (weight * strength) >> 8;
    luma = static_cast<uint8_t>(((255 - alpha) * luma + lifted * alpha) >> 8);
  });
}

}  // namespace

Result ProtectDarkPixels(TMemHandle memory, const BK_Plane& luma, BK_Plane* mask) {
  OwnedPlane wide(memory, mask->width, mask->height), half(memory, luma.width / 2, luma.height / 2);
  if (!wide || !half) return kErrorNoMemory;
  if (half->width < 1 || half->height < 1) return kOk;
  Result result = BK_DilateSquare(memory, mask, wide.get(), 3);
  if (result == kOk) result = BK_ResizePlane(memory, nullptr, wide.get(), half.get(), 2);
  BK_Image grey = {};
  BK_PlaneAsGrayImage(&luma, &grey);
  uint32_t histogram[256];
  BK_OtsuResult classes;
  if (result == kOk) result = BK_MaskedHistogram(&grey, half.get(), luma.width / half->width, histogram, 2);
  if (result == kOk) result = BK_OtsuThreshold(histogram, &classes);
  if (result != kOk) return result;

  constexpr float kFlat = 900, kContrasty = 2000;  // classes nearer than that hold no lashes
  const float apart = static_cast<float>(classes.mean0) - static_cast<float>(classes.mean1);
  const float score = classes.weight0 * classes.weight1 * apart * apart;
  if (score < kFlat) return kOk;
  const float share = score > kContrasty ? 1.0f : BK_FastPow((score - kFlat) / (kContrasty - kFlat), 0.5f);
  const int32_t threshold = static_cast<int32_t>(classes.threshold), dark = static_cast<int32_t>(classes.mean0);
  const float width = static_cast<float>((threshold - dark) * (threshold - dark) + 1);
  int32_t weight[256];
  for (int32_t i = 0; i < 256; ++i) {
    const float v = i < dark ? 1.0f : BK_FastExp(-static_cast<float>((i - dark) * (i - dark)) / width);
    weight[i] = i >= threshold ? 255 : SaturatingTruncate<int32_t>((1.0f - v * share) * 255.0f);
  }
  ForPixels(*mask, [&](uint8_t& pixel, int32_t x, int32_t y) {
    const uint8_t brightness = At(luma, x * luma.width / mask->width, y * luma.height / mask->height);
    pixel = static_cast<uint8_t>((pixel * weight[brightness]) >> 8);
  });
  return kOk;
}

Result LiftEyeRegions(TMemHandle memory, const Eyes& eyes, int64_t level, const BK_Image& image) {
  skin::LumaView luma(memory, image);
  if (luma.result() != kOk) return luma.result();
  Region regions[2];
  skin::Outcome outcome;
  int32_t mean = 255;
  for (int i = 0; i < 2; ++i) {
    const Result result = BuildRegion(memory, eyes.eye[i], image, luma.plane(), &regions[i]);
    outcome.Add(result);
    if (result != kOk) regions[i].mask = OwnedPlane();
    mean = std::min(mean, MeanOf(regions[i]).value_or(255));
  }
  if (outcome.result() != kOk) return outcome.result();
  for (const Region& region : regions)
    if (MeanOf(region)) Lift(region, LiftFor(mean), level);
  return luma.WriteBack();
}

}  // namespace depouch
