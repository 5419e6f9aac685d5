// Where light falls on the lips: their brightest pixels, away from the edges.
#include "makeup/lip_highlight.h"

#include <algorithm>
#include <array>

#include "kit/box_mean.h"
#include "kit/convert.h"
#include "kit/fill.h"
#include "kit/mask.h"
#include "kit/rows.h"
#include "platform/saturate.h"

namespace {

constexpr uint8_t kMarked = 1;

template <typename Visit>
void ForPixels(const MkPlane& plane, Visit visit) {
  for (int64_t y = 0; y < plane.height; ++y)
    for (int64_t x = 0; x < plane.width; ++x) visit(plane.data[y * plane.pitch + x]);
}

Result MarkBelow(TMemHandle memory, MkPlane* plane, int64_t x, int64_t y, int limit) {
  return kit::FillRegion(memory, plane, x, y, kit::ValuesWhere([limit](int value) { return value < limit; }), kMarked);
}

// Of what is marked around the lips only bays stay: pixels from which at most one of the four ways along row and column
// leads out over values below `limit`. The plane's border is 0, which is out.
Result KeepBays(TMemHandle memory, MkPlane* plane, int limit) {
  const int64_t width = plane->width, height = plane->height;
  MemBlock<uint8_t> work(memory, width * (height + 2));
  if (!work) return kErrorNoMemory;
  uint8_t *const above = work.get(), *const right = above + width, *const below = right + width;
  const auto leads_out = [limit](uint8_t next, uint8_t from_next) {
    return next == 0 ? uint8_t{1} : next >= limit ? uint8_t{0} : from_next;
  };
  const auto row_of = [plane](int64_t y) { return plane->data + y * plane->pitch; };
  std::fill_n(below + (height - 1) * width, width, uint8_t{0});
  for (int64_t y = height - 2; y >= 0; --y)
    for (int64_t x = 0; x < width; ++x) below[y * width + x] = leads_out(row_of(y + 1)[x], below[(y + 1) * width + x]);
  std::fill_n(above, width, uint8_t{0});
  for (int64_t y = 1; y < height - 1; ++y) {
    uint8_t* const row = row_of(y);
    right[width - 1] = 0;
    for (int64_t x = width - 2; x >= 0; --x) right[x] = leads_out(row[x + 1], right[x + 1]);
    uint8_t left = 0;
    for (int64_t x = 1; x < width - 1; ++x) {
      left = leads_out(row[x - 1], left);
      above[x] = leads_out(row_of(y - 1)[x], above[x]);
      if (row[x] == kMarked && left + right[x] + above[x] + below[y * width + x] >= 2) row[x] = 0;
    }
  }
  return kOk;
}

// Leaves the lips, and the bays in their outline, on a copy of their mask.
Result KeepLips(TMemHandle memory, const MkMask& lips, const MkPoint& opening, MkPlane* plane) {
  const int64_t width = plane->width, height = plane->height;
  int64_t sum = 0, count = 0;
  ForPixels(*plane, [&](uint8_t value) {
    sum += value;
    count += value != 0;
  });
  if (count == 0) return kOk;
  const auto mean = static_cast<int>(sum / count);
  for (const int64_t x : {int64_t{0}, width - 1})
    for (const int64_t y : {int64_t{0}, height - 1}) TRY(MarkBelow(memory, plane, x, y, mean / 2));
  for (const int64_t y : {int64_t{0}, height - 1}) std::fill_n(plane->data + y * plane->pitch, width, uint8_t{0});
  for (int64_t y = 0; y < height; ++y) plane->data[y * plane->pitch] = plane->data[y * plane->pitch + width - 1] = 0;
  TRY(KeepBays(memory, plane, mean));
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x)
      if (uint8_t& value = plane->data[y * plane->pitch + x]; value == kMarked) value = lips.data[y * lips.pitch + x];
  return MarkBelow(memory, plane, SaturatingTruncate<int32_t>(opening.x - static_cast<float>(lips.rect.left)),
                   SaturatingTruncate<int32_t>(opening.y - static_cast<float>(lips.rect.top)), mean / 2);
}

// The lips without their edges: `core` is where they may shine at all, `weights` how much.
Result ShrinkLips(TMemHandle memory, MkPlane* core, MkPlane* weights) {
  const int64_t radius = std::clamp<int64_t>((core->width + core->height + 60) / 120, 2, 8);
  TRY(BK_ErodeSquare(memory, core, core, 2 * radius + 1, true));
  BK_CopyRows(weights->data, weights->pitch, core->data, core->pitch, core->width, core->height);
  const MkRect rect = BK_BoundingRectNotValue(core, 0);
  MkPlane left_over = BK_PlaneSubView(core, rect.left, rect.top, rect.right, rect.bottom);
  TRY(MK_BoxMeanPlane(memory, &left_over, &left_over, 5));
  return MK_BoxMeanPlane(memory, weights, weights, radius);
}

// From which value on pixels shine, and from which on fully.
std::array<uint8_t, 256> HighlightCurve(const MkPlane& plane, int64_t strength) {
  int64_t histogram[256] = {}, count = 0;
  ForPixels(plane, [&](uint8_t value) {
    ++histogram[value];
    count += value != 0;
  });
  // The value that strength / parts of all pixels reach.
  const auto value_of = [&](int64_t parts) {
    int value = 255;
    for (int64_t above = histogram[255]; above * parts < strength * count && value > 1;) above += histogram[--value];
    return value;
  };
  int first = value_of(3840), full = value_of(30720);
  if (first == full) {
    first = std::min(first, 254);
    full = first + 1;
  }
  std::array<uint8_t, 256> curve;
  for (int v = 0; v < 256; ++v)
    curve[v] = static_cast<uint8_t>(v < first ? 0 : v < full ? (v - first) * full / (full - first) : full);
  return curve;
}

}  // namespace

Result MK_LipHighlightMask(TMemHandle memory, const MkImage* frame, const MkPoint& opening, const MkMask* lips,
                           int64_t strength, const MkTemplate* gloss, OwnedMask* out) {
  if (gloss != nullptr && gloss->image.format != 0) {
    if (gloss->point_count != 6) return kErrorBadPoint;
    if (gloss->image.format != MK_FMT_GREY) return kErrorNotGrey;
  }
  const pixels::View view = kit::PixelsOf(*frame);
  if (view.layout == nullptr) return kErrorInvalidArgument;
  *out = OwnedMask(memory, &lips->rect);
  OwnedMask inner(memory, &lips->rect), soft(memory, &lips->rect);
  if (!*out || !inner || !soft) return kErrorNoMemory;
  MK_CopyMaskOverlap(lips, out->get());
  MK_CopyMaskOverlap(lips, inner.get());
  MkPlane shine = MK_MaskAsPlane(out->get()), core = MK_MaskAsPlane(inner.get()), weights = MK_MaskAsPlane(soft.get());
  TRY(KeepLips(memory, *lips, opening, &shine));
  TRY(ShrinkLips(memory, &core, &weights));

  MemBlock<uint8_t> luma(memory, shine.width);
  if (!luma) return kErrorNoMemory;
  constexpr int kLeast = 5;
  for (int64_t y = 0; y < shine.height; ++y) {
    LoadRow(view, 0, lips->rect.left, lips->rect.top + y, 1, shine.width, luma.get());
    uint8_t* const row = shine.data + y * shine.pitch;
    const uint8_t *edge = core.data + y * core.pitch, *weight = weights.data + y * weights.pitch;
    for (int64_t x = 0; x < shine.width; ++x)
      row[x] = static_cast<uint8_t>(row[x] < kLeast || edge[x] < kLeast ? 0 : luma[x] * weight[x] >> 8);
  }
  const std::array<uint8_t, 256> curve = HighlightCurve(shine, strength);
  ForPixels(shine, [&curve](uint8_t& value) { value = curve[value]; });
  return MK_BoxMeanPlane(memory, &shine, &shine, 3);
}

void makeup::LoadRedness(const pixels::View& frame, int64_t x, int64_t y, int64_t step, int64_t count, uint8_t* work,
                         uint8_t* out) {
  uint8_t* const parts[3] = {work + 3 * count, work + 4 * count, work + 5 * count};
  for (int i = 0; i < 3; ++i) LoadRow(frame, i, x, y, step, count, parts[i]);
  kit::JoinTriples(parts[0], parts[1], parts[2], count, work);
  BK_GreenRedRatioMap(work, 0, out, 0, static_cast<uint32_t>(count), 1);
  for (int64_t i = 0; i < count; ++i) out[i] = static_cast<uint8_t>(255 - out[i]);
}
