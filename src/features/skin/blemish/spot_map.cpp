#include "features/skin/blemish/spot_map.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "features/skin/blemish/detectors.h"
#include "features/skin/luma_view.h"
#include "kit/edges.h"
#include "kit/resize.h"
#include "kit/shapes.h"
#include "platform/saturate.h"

namespace deblemish {
namespace {

BK_Point PointOf(const FaceRegion& region, int i) {
  return {SaturatingTruncate<int32_t>(region.points[i][0]), SaturatingTruncate<int32_t>(region.points[i][1])};
}

// The middle of the face as the eyes lie: below their line, on that side where the mouth is.
BK_Rect InnerFace(const FaceRegion& region) {
  const int32_t w = static_cast<int32_t>(region.skin->width), h = static_cast<int32_t>(region.skin->height);
  const float(*p)[2] = region.points;
  const float across = (p[69][0] + p[75][0]) - (p[57][0] + p[63][0]);
  const float down = (p[69][1] + p[75][1]) - (p[57][1] + p[63][1]);
  if (std::fabs(down) <= std::fabs(across))
    return across > 0 ? BK_Rect{w / 4, h / 2, 3 * w / 4, 3 * h / 4} : BK_Rect{w / 4, h / 4, 3 * w / 4, h / 2};
  return down > 0 ? BK_Rect{w / 2, h / 4, 3 * w / 4, 3 * h / 4} : BK_Rect{w / 4, h / 4, w / 2, 3 * h / 4};
}

// Means over the blocks of the larger picture that belong to each pixel.
Result SampleMeans(TMemHandle memory, const BK_Plane& luma, BK_Plane* out) {
  const auto bound = [](int64_t i, int64_t from, int64_t to) {
    return std::min(
        SaturatingTruncate<int64_t>(static_cast<double>(i) * static_cast<double>(from) / static_cast<double>(to)) + 1,
        from);
  };
  MemBlock<int32_t> columns(memory, out->width + 1);
  if (!columns) return kErrorNoMemory;
  for (int64_t i = 0; i <= out->width; ++i) columns[i] = static_cast<int32_t>(bound(i, luma.width, out->width));
  ForPixels(*out, [&](uint8_t& pixel, int32_t x, int32_t y) {
    const int64_t top = bound(y, luma.height, out->height), bottom = bound(y + 1, luma.height, out->height);
    int64_t sum = 0;
    for (int64_t j = top; j < bottom; ++j)
      for (int64_t i = columns[x]; i < columns[x + 1]; ++i) sum += At(luma, i, j);
    pixel = static_cast<uint8_t>(sum / std::max<int64_t>((bottom - top) * (columns[x + 1] - columns[x]), 1));
  });
  return kOk;
}

Result SampleLuma(TMemHandle memory, const BK_Image& image, const BK_Rect& rect, bool quick, BK_Plane* out) {
  BK_Image part = image;
  if (const Result result = BK_NormalizeImage(&part)) return result;
  BK_OffsetImage(&part, rect.left, rect.top);
  part.width = rect.right - rect.left;
  part.height = rect.bottom - rect.top;
  if (quick || part.width <= out->width || part.height <= out->height)
    return BK_ResampleLumaNearest(&part, out->data, out->pitch, out->width, out->height);
  skin::LumaView luma(memory, part);
  return luma.result() != kOk ? luma.result() : SampleMeans(memory, luma.plane(), out);
}

// Luma against the mean of the skin in a window of 11 x 11 pixels, around 128.
Result LocalContrast(TMemHandle memory, const BK_Plane& luma, const BK_Plane& skin, BK_Plane* out) {
  constexpr int64_t kRadius = 5;
  const int64_t stride = luma.width + 1;
  auto sums = MemBlock<uint32_t>::Zeroed(memory, stride * (luma.height + 1));
  auto counts = MemBlock<uint32_t>::Zeroed(memory, stride * (luma.height + 1));
  if (!sums || !counts) return kErrorNoMemory;
  ForPixels(luma, [&](uint8_t& pixel, int32_t x, int32_t y) {
    const int64_t at = (y + 1) * stride + x + 1;
    const bool counted = At(skin, x, y) != 0;
    sums[at] = sums[at - 1] + sums[at - stride] - sums[at - stride - 1] + (counted ? pixel : 0);
    counts[at] = counts[at - 1] + counts[at - stride] - counts[at - stride - 1] + (counted ? 1 : 0);
  });
  const auto window = [&](const MemBlock<uint32_t>& table, int64_t x, int64_t y) {
    const int64_t top = (y - kRadius) * stride, bottom = (y + kRadius + 1) * stride;
    const int64_t left = x - kRadius, right = x + kRadius + 1;
    return table[bottom + right] - table[bottom + left] - table[top + right] + table[top + left];
  };
  ForPixels(*out, [&](uint8_t& pixel, int32_t x, int32_t y) {
    const bool inside = x >= kRadius && y >= kRadius && x < luma.width - kRadius && y < luma.height - kRadius;
    pixel = 128;
    if (!inside || At(skin, x, y) == 0) return;
    const int32_t mean = static_cast<int32_t>(window(sums, x, y) / window(counts, x, y));
    pixel = static_cast<uint8_t>(std::clamp(At(luma, x, y) - mean + 128, 0, 255));
  });
  return kOk;
}

// Long edges are no spots: wrinkles, hair, the line of the nose.
Result RemoveEdges(TMemHandle memory, const BK_Plane& luma, RegionGrower& grower, FaceRegion* region) {
  constexpr size_t kLongest = 200;
  BK_Plane* candidate = region->candidate.get();
  OwnedPlane unused(memory, luma.width, luma.height), edges(memory, luma.width, luma.height);
  if (!unused || !edges) return kErrorNoMemory;
  Result result = BK_DetectEdges(memory, luma.data, luma.pitch, candidate->data, candidate->pitch, unused->data,
                                 unused->pitch, edges->data, edges->pitch, luma.width, luma.height);
  if (result == kOk) result = BK_GrowMaskValue(memory, edges->data, edges->pitch, luma.width, luma.height, 3, 3, kEdge);
  const BK_Point corners[4] = {PointOf(*region, 63), PointOf(*region, 69), PointOf(*region, 85), PointOf(*region, 88)};
  const BK_Rect box = BoxOf(corners);
  const int64_t width = box.right - box.left, height = box.bottom - box.top;
  uint8_t* nose = &At(*edges, box.left, box.top);
  if (result == kOk) result = BK_GrowMaskValue(memory, nose, edges->pitch, width, height, 3, 3, kEdge);
  if (result == kOk) result = BK_GrowMaskNonValue(memory, nose, edges->pitch, width, height, 2, 2, kEdge);
  if (result != kOk) return result;

  ForPixels(*edges, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (pixel != kEdge) return;
    const Points region_of_edge = grower.Grow4(*edges, {x, y}, kEdge, 255);
    if (region_of_edge.size() <= kLongest) return;
    for (const BK_Point& p : region_of_edge) At(*edges, p) = 0;
  });
  ForPixels(*candidate, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (At(*edges, x, y) == 0) pixel = 0;
  });
  return kOk;
}

// Folds are no spots either, though their edges are often shorter: long, thin and dark.
Result RemoveFolds(TMemHandle memory, const BK_Plane& contrast, RegionGrower& grower, BK_Plane* candidate) {
  constexpr int32_t kDark = 122, kShortest = 24;
  constexpr double kThin = 12;  // of the squares of both extents
  OwnedPlane folds(memory, contrast.width, contrast.height);
  if (!folds) return kErrorNoMemory;
  ForPixels(*folds, [&](uint8_t& pixel, int32_t x, int32_t y) { pixel = At(contrast, x, y) < kDark ? kSpot : 0; });
  ForPixels(*folds, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (pixel != kSpot) return;
    const Points region = grower.Grow8(*folds, {x, y}, kSpot, 0);
    const BK_Rect box = BoxOf(region);
    if (std::max(box.right - box.left, box.bottom - box.top) < kShortest || LengthRatio(region) < kThin) return;
    for (const BK_Point& p : region) At(*folds, p) = kEdge;
  });
  const Result result = BK_GrowMaskValue(memory, folds->data, folds->pitch, folds->width, folds->height, 5, 5, kEdge);
  ForPixels(*candidate, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (At(*folds, x, y) == kEdge) pixel = 0;
  });
  return result;
}

struct Candidates {
  OwnedPlane fine, strong, coarse;
};

// Three detectors and the search for edges, all at once.
Result RunDetectors(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane& luma, const BK_Plane& contrast,
                    const SearchOptions& options, FaceRegion* region, Candidates* out) {
  const SpotLimits limits = {options.sensitivity, InnerFace(*region), options.second ? 105 : 115};
  SpotLimits coarse = limits;
  coarse.size = options.sensitivity * 3 / 2;
  return BK_RunStripes(pool, 4, 1, [&](int64_t, int64_t first, int64_t end) -> Result {
    RegionGrower grower(memory, luma);
    if (!grower) return kErrorNoMemory;
    Result result = kOk;
    for (int64_t job = first; job < end && result == kOk; ++job) {
      if (job == 0) {
        result = FindDarkSpots(memory, contrast, options.second ? 7 : 5, options.second ? 8 : 9, limits, grower,
                               out->fine.get());
        if (result == kOk && !options.second) ClassifySpots(contrast, grower, out->fine.get());
      } else if (job == 1) {
        result = FindStrongSpots(memory, contrast, limits, grower, out->strong.get());
      } else if (job == 2) {
        result = FindDarkSpots(memory, contrast, options.second ? 15 : 11, options.second ? 4 : 7, coarse, grower,
                               out->coarse.get());
      } else {
        result = RemoveEdges(memory, luma, grower, region);
        if (result == kOk) result = RemoveFolds(memory, contrast, grower, region->candidate.get());
      }
    }
    return result;
  });
}

// Clears spots around the bright points of the nose.
void SpareNoseLights(const FaceRegion& region, const BK_Plane& contrast, int32_t bright, BK_Plane* spots) {
  for (int64_t y = 2; y < spots->height - 2; ++y)
    for (int64_t x = 2; x < spots->width - 2; ++x)
      if (At(contrast, x, y) > bright && At(*region.not_nose, x, y) == 0)
        for (int64_t j = y - 2; j <= y + 2; ++j) std::fill_n(&At(*spots, x - 2, j), 5, uint8_t{0});
}

void KeepCandidates(const BK_Plane& candidate, BK_Plane* spots) {
  ForPixels(*spots, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (At(candidate, x, y) == 0) pixel = 0;
  });
}

// A spot takes in what the coarse detector saw around it.
void MergeCoarse(RegionGrower& grower, BK_Plane* map, BK_Plane* coarse) {
  ForPixels(*map, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (pixel == kSpot) {
      grower.Grow8(*coarse, {x, y}, kSpot, kPlainSpot);
      grower.Grow8(*map, {x, y}, kSpot, kPlainSpot);
    } else if (pixel == kDarkCoreSpot) {
      grower.Grow8(*coarse, {x, y}, kSpot, kDarkCoreSpot);
    }
  });
  ForPixels(*map, [&](uint8_t& pixel, int32_t x, int32_t y) {
    uint8_t& other = At(*coarse, x, y);
    for (const uint8_t label : {kPlainSpot, kDarkCoreSpot})
      if (pixel == label || other == label) {
        pixel = label;
        other = 0;
        break;
      }
  });
}

// In the circle of the chin: drops regions whose brightness is far from that of the skin, and the widest one.
Result RefineChin(TMemHandle memory, const BK_Plane& luma, const FaceRegion& region, RegionGrower& grower,
                  BK_Plane* map) {
  OwnedPlane circle(memory, map->width, map->height), spots(memory, map->width, map->height);
  if (!circle || !spots) return kErrorNoMemory;
  BK_PlaneFill(circle.get(), 0);
  const BK_Point a = PointOf(region, 24), b = PointOf(region, 29);
  const float x = static_cast<float>((a.x + b.x) / 2) + 0.8f * static_cast<float>(b.y - a.y);
  const float y = static_cast<float>((a.y + b.y) / 2) - 0.8f * static_cast<float>(b.x - a.x);
  const BK_Point top = {SaturatingTruncate<int32_t>(std::clamp(x, 0.0f, static_cast<float>(map->width - 1))),
                        SaturatingTruncate<int32_t>(std::clamp(y, 0.0f, static_cast<float>(map->height - 1)))};
  BK_FillCircleThrough3(circle->data, circle->pitch, circle->width, circle->height, a, top, b, 255);

  int64_t sum = 0, count = 0;
  ForPixels(*map, [&](uint8_t& pixel, int32_t px, int32_t py) {
    const bool inside = At(*circle, px, py) != 0;
    At(*spots, px, py) = pixel == kPlainSpot || (pixel == kCoarseSpot && inside) ? 255 : 0;
    if (inside && pixel == kCleanSkin) sum += At(luma, px, py), ++count;
  });
  const int64_t mean = count > 0 ? sum / count : 0;
  const auto clear = [&](Points points) {
    for (const BK_Point& p : points) At(*map, p) = kNoSkin;
  };
  int64_t widest = 0;
  BK_Point widest_seed = {};
  ForPixels(*spots, [&](uint8_t& pixel, int32_t px, int32_t py) {
    if (pixel != 255 || At(*circle, px, py) == 0) return;
    const Points points = grower.Grow8(*spots, {px, py}, 255, 100);
    int64_t luma_sum = 0;
    for (const BK_Point& p : points) luma_sum += At(luma, p);
    const int64_t own = luma_sum / static_cast<int64_t>(points.size());
    const BK_Rect box = BoxOf(points);
    const int64_t area = int64_t{box.right - box.left + 1} * (box.bottom - box.top + 1);
    if (area > widest) widest = area, widest_seed = {px, py};
    if (own < mean * 80 / 100 || own > mean * 120 / 100) clear(points);
  });
  if (widest > 0) clear(grower.Grow8(*spots, widest_seed, 100, 101));
  return kOk;
}

}  // namespace

Result FindSpots(TMemHandle memory, BK_ThreadPool* pool, const BK_Image& image, const SearchOptions& options,
                 FaceRegion* region, OwnedPlane* map) {
  const int64_t width = region->candidate->width, height = region->candidate->height;
  OwnedPlane luma(memory, width, height), contrast(memory, width, height);
  Candidates found = {OwnedPlane(memory, width, height), OwnedPlane(memory, width, height),
                      OwnedPlane(memory, width, height)};
  RegionGrower grower(memory, *region->candidate);
  if (!luma || !contrast || !found.fine || !found.strong || !found.coarse || !grower) return kErrorNoMemory;
  Result result = SampleLuma(memory, image, region->rect, options.quick, luma.get());
  if (result == kOk) result = LocalContrast(memory, *luma, *region->skin, contrast.get());
  if (result == kOk) result = RunDetectors(memory, pool, *luma, *contrast, options, region, &found);
  if (result != kOk) return result;

  BK_Plane *fine = found.fine.get(), *strong = found.strong.get(), *coarse = found.coarse.get();
  const BK_Plane& candidate = *region->candidate;
  ForPixels(*fine, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (pixel == kLargeDarkCore) pixel = At(candidate, x, y) = 0;
  });
  SpareNoseLights(*region, *contrast, 150, fine);
  SpareNoseLights(*region, *contrast, 150, coarse);
  SpareNoseLights(*region, *contrast, 135, strong);
  KeepCandidates(candidate, fine);
  KeepCandidates(candidate, coarse);
  result = BK_SpreadMaskValue(memory, fine->data, fine->pitch, width, height, 3, 3, 0);
  if (result == kOk) result = BK_GrowMaskValue(memory, strong->data, strong->pitch, width, height, 3, 3, 0);
  if (result == kOk) result = BK_GrowMaskValue(memory, coarse->data, coarse->pitch, width, height, 3, 3, 0);
  if (result != kOk) return result;

  ForPixels(*fine, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (pixel == 0) pixel = At(*strong, x, y);
  });
  grower.MergeLabels(*fine, kDarkCore, kSpot);
  MergeCoarse(grower, fine, coarse);
  ForPixels(*fine, [&](uint8_t& pixel, int32_t x, int32_t y) {
    if (At(candidate, x, y) == 0)
      pixel = kNoSkin;
    else if (pixel != kDarkCoreSpot && pixel != kPlainSpot)
      pixel = At(*coarse, x, y) == kSpot ? kCoarseSpot : kCleanSkin;
  });
  if (options.refine) result = RefineChin(memory, *luma, *region, grower, fine);
  *map = std::move(found.fine);
  return result;
}

}  // namespace deblemish
