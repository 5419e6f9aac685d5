// The lips as a soft mask: between the mouth's outlines, with the edge to teeth and tongue where the red ends.
#include <algorithm>
#include <array>
#include <cmath>

#include "kit/box_mean.h"
#include "kit/fast_math.h"
#include "kit/mask.h"
#include "makeup/lip_highlight.h"
#include "makeup/outlines.h"
#include "pixels/view.h"
#include "platform/saturate.h"

namespace {

using Histogram = std::array<int64_t, 256>;

MkRect Inside(const MkRect& rect, const pixels::View& frame) {
  const MkRect whole = {0, 0, static_cast<int32_t>(frame.width), static_cast<int32_t>(frame.height)};
  return BK_RectIntersect(&rect, &whole);
}

uint8_t* At(const MkMask& mask, int64_t x, int64_t y) {
  return mask.data + (y - mask.rect.top) * mask.pitch + (x - mask.rect.left);
}

float PolygonArea(const MkCurve& points) {
  float sum = 0;
  for (int64_t i = 0; i < points.size(); ++i) {
    const MkPoint &a = points[i], &b = points[i + 1 < points.size() ? i + 1 : 0];
    sum += a.x * b.y - b.x * a.y;
  }
  return sum / 2;
}

// How much like lips each V is.
std::array<uint8_t, 256> LikenessTable(const Histogram& lips) {
  int64_t count = 0, below = 0, sum = 0;
  for (const int64_t bin : lips) count += bin;
  std::array<uint8_t, 256> table = {};
  if (count == 0) return table;
  size_t lowest = 0;  // without the palest tenth
  while (10 * (below += lips[lowest]) < count) ++lowest;
  count = 0;
  for (size_t v = lowest; v < 256; ++v) count += lips[v], sum += lips[v] * static_cast<int64_t>(v);
  const float mean = static_cast<float>(sum) / static_cast<float>(count);
  for (int v = 0; v < 256; ++v) {
    const float distance = static_cast<float>(v) - mean;
    table[v] = SaturatingTruncate<uint8_t>(280 * BK_FastExp(-distance * distance / (distance < 0 ? 100.f : 625.f)));
  }
  return table;
}

// Draws the inner edge anew by colour, in `region` around the opening. Thin lips let the region reach over them; skin
// beyond the mouth stays out.
Result RefineByChroma(TMemHandle memory, const pixels::View& frame, const MkMask& region, const MkMask& mouth,
                      MkMask* lips) {
  constexpr int kLips = 15;
  const MkRect all = Inside(lips->rect, frame), near_lips = BK_RectIntersect(&region.rect, &all);
  const MkRect near = BK_RectIntersect(&near_lips, &mouth.rect);
  if (kit::RectIsEmpty(near)) return kOk;
  MemBlock<uint8_t> chroma(memory, lips->pitch);
  if (!chroma) return kErrorNoMemory;
  Histogram histogram = {};
  for (int64_t y = all.top; y < all.bottom; ++y) {
    LoadRow(frame, 2, all.left, y, 1, all.right - all.left, chroma.get());
    for (int64_t x = all.left; x < all.right; ++x) {
      const bool in_region = x >= near.left && x < near.right && y >= near.top && y < near.bottom;
      if (*At(*lips, x, y) - (in_region ? *At(region, x, y) : 0) > kLips) ++histogram[chroma[x - all.left]];
    }
  }
  const std::array<uint8_t, 256> likeness = LikenessTable(histogram);
  for (int64_t y = near.top; y < near.bottom; ++y) {
    LoadRow(frame, 2, near.left, y, 1, near.right - near.left, chroma.get());
    for (int64_t x = near.left; x < near.right; ++x)
      if (*At(region, x, y) != 0 && *At(mouth, x, y) != 0) *At(*lips, x, y) = likeness[chroma[x - near.left]];
  }
  return kOk;
}

// Only the lips' inner edge is unsure, and only while the mouth isn't wide open.
Result RefineInnerEdge(MakeupContext* context, const pixels::View& frame, MkMask* lips) {
  MkPoint around[4];
  std::copy_n(context->mouthInner, 4, around);
  const MkPoint middle = {(around[1].x + around[3].x) / 2, (around[1].y + around[3].y) / 2};
  for (const int i : {1, 3})
    around[i] = {middle.x + (around[i].x - middle.x) * 1.5f, middle.y + (around[i].y - middle.y) * 1.5f};
  if (5 * PolygonArea(context->mouthOutlines[1]) > PolygonArea(context->mouthOutlines[0])) return kOk;
  MkCurve outline;
  TRY(MK_BuildOutline(context->mem, around, 4, &outline));
  OwnedMask region;
  TRY(MK_FillOutline(context->mem, outline, &region));
  MkMask mouth = {};
  TRY(MK_GetMouthMask(context, &mouth));
  return RefineByChroma(context->mem, frame, *region, mouth, lips);
}

// The whole mouth, stronger where it is redder.
Result WeighByRedness(TMemHandle memory, const pixels::View& frame, MkMask* mouth) {
  const MkRect rect = mouth->rect, inside = Inside(rect, frame);
  if (kit::RectIsEmpty(inside)) return kOk;
  const int64_t width = rect.right - rect.left, height = rect.bottom - rect.top, count = inside.right - inside.left;
  auto redness = MemBlock<uint8_t>::Zeroed(memory, width * height);
  MemBlock<uint8_t> work(memory, 6 * width);
  if (!redness || !work) return kErrorNoMemory;
  const auto row_of = [&](int64_t y) { return redness.get() + (y - rect.top) * width; };
  Histogram histogram = {};
  int64_t pixels = 0, sum = 0;
  for (int64_t y = inside.top; y < inside.bottom; ++y) {
    uint8_t* const row = row_of(y) + inside.left - rect.left;
    makeup::LoadRedness(frame, inside.left, y, 1, count, work.get(), row);
    const uint8_t* const weights = At(*mouth, inside.left, y);
    for (int64_t x = 0; x < count; ++x)
      if (weights[x] > 0) ++histogram[row[x]], ++pixels, sum += row[x];
  }
  if (pixels == 0 || sum == 0) return kOk;

  // From the palest to the reddest, without a thousandth at either end.
  int lowest = 0, highest = 255;
  for (int64_t below = histogram[0]; 1024 * below <= pixels;) below += histogram[++lowest];
  for (int64_t above = histogram[255]; 1024 * above <= pixels && highest > lowest + 1;) above += histogram[--highest];
  const int64_t slope = highest > lowest ? 0x100000 / (highest - lowest) : 0;
  const auto gain = SaturatingTruncate<int64_t>(static_cast<float>(pixels) * 8192 / static_cast<float>(sum) + 0.5f);
  for (int64_t y = rect.top; y < rect.bottom; ++y) {
    uint8_t* const weights = At(*mouth, rect.left, y);
    for (int64_t x = 0; x < width; ++x) {
      const int red = row_of(y)[x];
      const int64_t share = red <= lowest ? 0 : red < highest ? slope * (red - lowest) >> 12 : 255;
      weights[x] = static_cast<uint8_t>(std::min<int64_t>(gain * weights[x] * share >> 14, 255));
    }
  }
  return kOk;
}

constexpr int kMargins = 33;  // columns and rows of an outline's mask beside the outline, both sides together

Result BuildLipMask(MakeupContext* context, OwnedMask* out) {
  const bool whole_mouth = context->lipMode != 0;
  TRY(MK_BuildMouthOutlines(context));
  const MkCurve* const inner = whole_mouth ? nullptr : &context->mouthOutlines[1];
  TRY(MK_FillOutlineRing(context->mem, context->mouthOutlines[0], inner, MK_IsMouthClosed(context), out));
  const pixels::View frame = kit::PixelsOf(context->frame);
  if (frame.layout == nullptr) return kErrorInvalidArgument;
  TRY(whole_mouth ? WeighByRedness(context->mem, frame, out->get()) : RefineInnerEdge(context, frame, out->get()));

  // A soft edge that grows with the mouth.
  MkMask& lips = **out;
  const double width = lips.rect.right - lips.rect.left - kMargins,
               height = lips.rect.bottom - lips.rect.top - kMargins;
  const auto softness =
      std::clamp<int64_t>(static_cast<int64_t>(std::sqrt(width * width + height * height)) / 32, 1, 8);
  MkPlane plane = MK_MaskAsPlane(&lips);
  return MK_BoxMeanPlane(context->mem, &plane, &plane, 2 * softness);
}

}  // namespace

Result MK_GetLipMask(MakeupContext* context, MkMask* out) {
  if (context == nullptr) return kErrorInvalidArgument;
  if (context->mouthKind != 4) return kErrorNoFaceSet;
  if (!context->lipMask) {
    OwnedMask lips;
    TRY(BuildLipMask(context, &lips));
    context->lipMask = std::move(lips);
  }
  if (out != nullptr) *out = *context->lipMask;
  return kOk;
}
