// Fine contrast outside the skin mask, lifted a little: what is left of the face beside retouched skin stays crisp.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "features/salon/steps.h"
#include "kit/box_mean.h"
#include "kit/box_sums.h"
#include "kit/resize.h"

namespace salon {
namespace {

constexpr int64_t kRadius = 16, kStep = 2;  // of the filters; they work on every second pixel

// How much of a pixel stays, and what of its surroundings' mean is added, in 256ths.
void FindCoefficients(const uint32_t* sums, const uint32_t* squares, int64_t width, uint8_t* keep, uint8_t* add) {
  constexpr int32_t kArea = (2 * (kRadius / kStep) + 1) * (2 * (kRadius / kStep) + 1);
  constexpr float kEps = 200;
  for (int64_t x = 0; x < width; ++x) {
    const int32_t mean = (static_cast<int32_t>(sums[x]) + kArea / 2) / kArea;
    const int32_t square = (static_cast<int32_t>(squares[x]) + kArea / 2) / kArea;
    const auto variance = static_cast<float>(std::max(square - mean * mean, 0));
    const auto share = static_cast<int32_t>(255 * variance / (variance + kEps));
    int32_t smooth = (255 - share) * 255 >> 8;
    if (mean <= 63) smooth = smooth * mean / 64;
    keep[x] = static_cast<uint8_t>(255 - smooth);
    add[x] = static_cast<uint8_t>(((smooth + 1) * mean + 128) >> 8);
  }
}

// From the skin mask to how much a pixel may be lifted: skin is not, nor are edges, by 256 e^-(i / 15)^2.
void CountEdgesOut(BK_ThreadPool* pool, const BK_Plane& smooth, const BK_Plane& mean, BK_Plane* weight) {
  int32_t table[256];
  for (int i = 0; i < 256; ++i) {
    const float t = static_cast<float>(i) / 15;
    table[i] = static_cast<int32_t>(256 * static_cast<float>(std::exp(-static_cast<double>(t * t))));
  }
  const int64_t step_x = smooth.width * 256 / weight->width, step_y = smooth.height * 256 / weight->height;
  kit::RunStripes(pool, weight->height, 1, [&](int64_t, int64_t top, int64_t bottom) {
    for (int64_t y = top; y < bottom; ++y) {
      const uint8_t* s = smooth.data + (y * step_y >> 8) * smooth.pitch;
      const uint8_t* m = mean.data + (y * step_y >> 8) * mean.pitch;
      uint8_t* w = weight->data + y * weight->pitch;
      for (int64_t x = 0; x < weight->width; ++x) {
        const int64_t at = x * step_x >> 8;
        w[x] = static_cast<uint8_t>(table[std::abs(m[at] - s[at])] * (255 - w[x]) >> 8);
      }
    }
  });
}

// Adds the difference between two means of a row's surroundings, by the weight and the gain for its sign.
void LiftDetail(const uint8_t* near, const uint8_t* wide, const uint8_t* weight, int64_t count, int32_t brighter,
                int32_t darker, uint8_t* row) {
  for (int64_t x = 0; x < count; ++x) {
    const int32_t detail = std::clamp(near[x] - wide[x], -12, 12);
    const int32_t here = (detail >= 0 ? brighter : darker) * weight[x] >> 8;
    row[x] = static_cast<uint8_t>(std::clamp(row[x] + (here * detail >> 8), 0, 255));
  }
}

}  // namespace

Result Dulcamar_GuidedFilter(TMemHandle memory, BK_ThreadPool* pool, BK_Plane* plane) {
  const int64_t width = plane->width / kStep, height = plane->height / kStep;
  if (width < 1 || height < 1) return kOk;
  OwnedPlane small(memory, width, height), keep(memory, width, height), add(memory, width, height);
  if (!small || !keep || !add) return kErrorNoMemory;
  TRY(BK_ResizePlane(memory, pool, plane, small.get(), 2));
  constexpr kit::BoxWindow kWindow = {kRadius / kStep, kRadius / kStep};
  const int64_t bytes = 2 * kit::BoxSums<kit::BoxProducts>::WorkBytes(width, kWindow) + 256;
  TRY(kit::RunStripes(pool, height, 1, memory, bytes, [&](int64_t, int64_t top, int64_t bottom, TMemHandle own) {
    const int64_t each = kit::BoxSums<kit::BoxProducts>::WorkBytes(width, kWindow);
    MemBlock<uint8_t> work(own, 2 * each);
    if (!work) return Result(kErrorNoMemory);
    kit::BoxSums<kit::BoxSamples<uint8_t>> sums({small->data, small->pitch}, width, height, kWindow,
                                                kit::BoxEdge::kRepeat, work.get());
    kit::BoxSums<kit::BoxProducts> squares({small->data, small->data, small->pitch, small->pitch}, width, height,
                                           kWindow, kit::BoxEdge::kRepeat, work.get() + each);
    for (int64_t y = top; y < bottom; ++y)
      FindCoefficients(sums.Row(y), squares.Row(y), width, keep->data + y * keep->pitch, add->data + y * add->pitch);
    return Result(kOk);
  }));
  TRY(BK_BoxMeanParallel(memory, pool, keep.get(), keep.get(), kRadius / kStep));
  TRY(BK_BoxMeanParallel(memory, pool, add.get(), add.get(), kRadius / kStep));

  OwnedPlane large_keep(memory, plane->width, plane->height), large_add(memory, plane->width, plane->height);
  if (!large_keep || !large_add) return kErrorNoMemory;
  TRY(BK_ResizePlane(memory, pool, keep.get(), large_keep.get(), 2));
  TRY(BK_ResizePlane(memory, pool, add.get(), large_add.get(), 2));
  kit::RunStripes(pool, plane->height, 1, [&](int64_t, int64_t top, int64_t bottom) {
    for (int64_t y = top; y < bottom; ++y) {
      uint8_t* row = plane->data + y * plane->pitch;
      const uint8_t *a = large_keep->data + y * large_keep->pitch, *b = large_add->data + y * large_add->pitch;
      for (int64_t x = 0; x < plane->width; ++x)
        row[x] = static_cast<uint8_t>(std::min(b[x] + ((row[x] * a[x] + 128) >> 8), 255));
    }
  });
  return kOk;
}

Result Dulcamar_Refine(const Photo& photo, BK_Plane* luma) {
  // Per cent of the level, then of the filter's own strength.
  const int64_t brighter = photo.level * 96 / 100 * 216 / 100, darker = photo.level * 80 / 100 * 216 / 100;
  if (brighter <= 0 && darker < 1) return kOk;
  const TMemHandle memory = photo.memory;
  OwnedPlane smooth(memory, luma->width, luma->height), mean(memory, luma->width, luma->height);
  const bool same = photo.mask.width == luma->width && photo.mask.height == luma->height;
  const int shift = same ? 0 : 1;  // the weights have half the size
  OwnedPlane weight(memory, std::max<int64_t>(luma->width >> shift, 1), std::max<int64_t>(luma->height >> shift, 1));
  if (!smooth || !mean || !weight) return kErrorNoMemory;
  BK_CopyRows(smooth->data, smooth->pitch, luma->data, luma->pitch, luma->width, luma->height);
  TRY(Dulcamar_GuidedFilter(memory, photo.pool, smooth.get()));
  BK_CopyRows(mean->data, mean->pitch, smooth->data, smooth->pitch, luma->width, luma->height);
  TRY(BK_BoxMeanParallel(memory, photo.pool, smooth.get(), mean.get(), kRadius));

  TRY(BK_ResizePlane(memory, photo.pool, &photo.mask, weight.get(), 2));
  CountEdgesOut(photo.pool, *smooth, *mean, weight.get());
  TRY(BK_BoxMeanParallel(memory, photo.pool, weight.get(), weight.get(), 2));

  kit::RunStripes(photo.pool, luma->height, 1, [&](int64_t, int64_t top, int64_t bottom) {
    constexpr int64_t kPiece = 512;
    uint8_t share[kPiece];  // each pixel's weight, side by side, for the compiler to take many at once
    for (int64_t y = top; y < bottom; ++y) {
      const uint8_t* w = weight->data + std::min(y >> shift, weight->height - 1) * weight->pitch;
      for (int64_t first = 0; first < luma->width; first += kPiece) {
        const int64_t count = std::min(kPiece, luma->width - first), last = weight->width - 1;
        for (int64_t i = 0; i < count; ++i) share[i] = w[std::min((first + i) >> shift, last)];
        LiftDetail(smooth->data + y * smooth->pitch + first, mean->data + y * mean->pitch + first, share, count,
                   static_cast<int32_t>(brighter), static_cast<int32_t>(darker), luma->data + y * luma->pitch + first);
      }
    }
  });
  return kOk;
}

}  // namespace salon
