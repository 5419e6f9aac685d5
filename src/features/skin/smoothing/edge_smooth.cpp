#include "features/skin/smoothing/edge_smooth.h"

#include <algorithm>
#include <utility>

#include "features/skin/smoothing/edge_rows.h"
#include "kit/box_mean.h"
#include "kit/resize.h"

using namespace skin_soften;

namespace {

struct Work {
  TMemHandle memory;
  BK_ThreadPool* pool;
  const BK_Plane* weight;
  const BK_Plane* source;
  BK_Plane* destination;
  int32_t level;
  float eps;
  int32_t gain_type;
};

bool IsValid(const Work& work, int64_t radius, int64_t factor) {
  return work.source != nullptr && work.destination != nullptr && radius >= 1 && factor >= 1 && work.eps > 0 &&
         work.source->width == work.destination->width && work.source->height == work.destination->height &&
         work.gain_type >= kGainVariance && work.gain_type <= kGainCube &&
         (work.gain_type != kGainCube || work.weight != nullptr);
}

// The window at the reduced size shall have a radius of at least 2.
int64_t LowerFactor(int64_t radius, int64_t factor) {
  while (factor != 1 && radius / factor <= 1) --factor;
  return factor;
}

// Enlarges into a new plane that takes the old one's place.
Result Enlarge(const Work& work, int64_t width, int64_t height, OwnedPlane* plane) {
  OwnedPlane large(work.memory, width, height);
  if (!large) return kErrorNoMemory;
  const Result result = BK_ResizePlane(work.memory, work.pool, plane->get(), large.get(), 2);
  *plane = std::move(large);
  return result;
}

// Finds gain and offset at 1/factor of the size, and applies them at full size or (blocks) for 2 x 2 pixels each.
Result Smooth(const Work& work, int64_t radius, int64_t factor, bool blocks) {
  const BK_Plane& source = *work.source;
  const int64_t width = source.width / factor, height = source.height / factor;

  OwnedPlane reduced, reduced_weight;
  const BK_Plane* working = &source;
  if (factor > 1) {
    reduced = OwnedPlane(work.memory, width, height);
    if (!reduced) return kErrorNoMemory;
    if (const Result result = BK_ResizePlane(work.memory, work.pool, &source, reduced.get(), 2)) return result;
    working = reduced.get();
  }
  const BK_Plane* weight = work.weight;
  if (weight != nullptr && (weight->width != width || weight->height != height)) {
    reduced_weight = OwnedPlane(work.memory, width, height);
    if (!reduced_weight) return kErrorNoMemory;
    if (const Result result = BK_ResizePlane(work.memory, work.pool, weight, reduced_weight.get(), 2)) return result;
    weight = reduced_weight.get();
  }

  OwnedPlane gain(work.memory, width, height), offset(work.memory, width, height);
  if (!gain || !offset) return kErrorNoMemory;
  const int32_t strength = std::min(work.level, 100) * 255 / 100;
  const GainFilter filter = {working,  weight,   gain.get(),    offset.get(), static_cast<int32_t>(radius),
                             strength, work.eps, work.gain_type};
  Result result = BK_RunStripes(work.pool, height, 1, [&](int64_t, int64_t top, int64_t bottom) {
    return FilterGainRows(work.memory, filter, top, bottom);
  });
  if (result != kOk) return result;

  if (width > 2 * radius && height > 2 * radius) {
    OwnedPlane mean(work.memory, width, height);
    if (!mean) return kErrorNoMemory;
    result = BK_BoxMeanParallel(work.memory, work.pool, gain.get(), mean.get(), radius);
    std::swap(gain, mean);
    if (result == kOk) result = BK_BoxMeanParallel(work.memory, work.pool, offset.get(), mean.get(), radius);
    std::swap(offset, mean);
    if (result != kOk) return result;
  }

  const int64_t applied = blocks ? 2 : 1;
  if (factor > applied) {
    result = Enlarge(work, source.width / applied, source.height / applied, &gain);
    if (result == kOk) result = Enlarge(work, source.width / applied, source.height / applied, &offset);
    if (result != kOk) return result;
  }
  return BK_RunStripes(work.pool, source.height, 2, [&](int64_t, int64_t top, int64_t bottom) -> Result {
    BlendRows(source, *gain, *offset, *work.destination, top, bottom, blocks);
    return kOk;
  });
}

}  // namespace

Result SkinSoften_EdgeSmooth(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* weight, const BK_Plane* source,
                             BK_Plane* destination, int64_t radius, int64_t factor, int32_t level, float eps,
                             int32_t gain_type) {
  const Work work = {memory, pool, weight, source, destination, level, eps, gain_type};
  if (!IsValid(work, radius, factor)) return kErrorInvalidArgument;
  if (level <= 0) return kOk;
  factor = LowerFactor(radius, factor);
  return Smooth(work, radius / factor, factor, false);
}

Result SkinSoften_EdgeSmoothFast(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* weight, const BK_Plane* source,
                                 BK_Plane* destination, int64_t radius, int64_t factor, int32_t level, float eps,
                                 int32_t gain_type, int64_t keep_factor) {
  const Work work = {memory, pool, weight, source, destination, level, eps, gain_type};
  if (!IsValid(work, radius, factor)) return kErrorInvalidArgument;
  if (level <= 0) return kOk;
  if (keep_factor == 0) factor = LowerFactor(radius, factor);
  if (factor == 1) return Smooth(work, radius, 1, false);
  if (source->data != destination->data) return kOk;
  factor &= ~int64_t{1};
  return Smooth(work, std::max<int64_t>(radius / factor, 1), factor, true);
}
