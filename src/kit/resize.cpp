#include "kit/resize.h"

#include <algorithm>
#include <bit>

#include "imgconv/resize/resize.h"
#include "kit/mask.h"
#include "kit/rows.h"

namespace {

bool IsEmpty(const BK_Plane* plane) { return plane == nullptr || plane->width < 1 || plane->height < 1; }

}  // namespace

// ---- Planes ----

Result BK_PlaneResizeBilinear(TMemHandle memory, const BK_Plane* source, BK_Plane* destination) {
  if (IsEmpty(source) || IsEmpty(destination)) return kErrorInvalidArgument;
  const int64_t work_bytes = 12 * destination->width;
  MemBlock<uint8_t> work(memory, work_bytes);
  if (!work) return kErrorNoMemory;
  return RSZ_ResizePlaneBilinear(work.get(), static_cast<int32_t>(work_bytes), source->data,
                                 static_cast<int32_t>(source->width), static_cast<int32_t>(source->height),
                                 static_cast<int32_t>(source->pitch), destination->data,
                                 static_cast<int32_t>(destination->width), static_cast<int32_t>(destination->height),
                                 static_cast<int32_t>(destination->pitch));
}

// ---- Whole factors, linear ----

namespace {

// (a * weight_a + b * weight_b + rounding) >> shift, for each of the `factor` samples from a to just before b.
struct Weights {
  int32_t factor, shift;
  int32_t a[8], b[8];
};

constexpr Weights WeightsOf(int32_t factor) {
  if (factor == 6) return {6, 8, {256, 213, 170, 128, 85, 42}, {0, 42, 85, 128, 170, 213}};
  Weights weights = {factor, std::countr_zero(static_cast<uint32_t>(factor)), {}, {}};
  for (int32_t i = 0; i < factor; ++i) {
    weights.a[i] = factor - i;
    weights.b[i] = i;
  }
  return weights;
}

template <typename Sample>
Sample Mix(Sample a, Sample b, int32_t weight_a, int32_t weight_b, int32_t shift) {
  return static_cast<Sample>((a * weight_a + b * weight_b + ((1 << shift) >> 1)) >> shift);
}

// One source row at the destination's width. After the last pair the last sample repeats.
template <typename Sample>
void StretchRow(const Sample* row, int64_t source_width, Sample* out, int64_t width, const Weights& weights) {
  const int64_t factor = weights.factor, cells = std::min(source_width - 1, width / factor);
  int64_t done = 0;
  if constexpr (std::is_same_v<Sample, uint8_t>) {
    kit::StretchCells(row, cells, factor, out);
    done = cells * factor;
  }
  for (int64_t x = done; x < width; ++x) {
    const int64_t i = x / factor, k = x % factor;
    out[x] = i + 1 < source_width ? Mix(row[i], row[i + 1], weights.a[k], weights.b[k], weights.shift)
                                  : row[source_width - 1];
  }
}

template <typename Sample>
struct Samples {
  Sample* data;
  int64_t stride, width, height;
};

// Rows top to bottom of the destination; top is a multiple of the factor. `work`: two rows of the destination's width.
template <typename Sample>
void BK_UpsampleKernel(const Samples<const Sample>& source, const Samples<Sample>& destination, int32_t factor,
                       int64_t top, int64_t bottom, Sample* work) {
  const Weights weights = WeightsOf(factor);
  const int64_t width = destination.width;
  Sample *upper = work, *lower = work + width;
  const auto load = [&](int64_t row, Sample* out) {
    StretchRow(source.data + std::min(row, source.height - 1) * source.stride, source.width, out, width, weights);
  };
  const int64_t last_cell = std::min(bottom / factor, source.height - 1);
  load(top / factor, lower);
  int64_t y = top;
  for (int64_t cell = top / factor; cell < last_cell; ++cell) {
    std::swap(upper, lower);
    load(cell + 1, lower);
    Sample* out = destination.data + y * destination.stride;
    if constexpr (std::is_same_v<Sample, uint8_t>) {
      kit::StretchRows(upper, lower, width, factor, out, destination.stride);
    } else {
      for (int32_t k = 0; k < factor; ++k)
        for (int64_t x = 0; x < width; ++x)
          out[k * destination.stride + x] = Mix(upper[x], lower[x], weights.a[k], weights.b[k], weights.shift);
    }
    y += factor;
  }
  for (; y < bottom; ++y) std::copy_n(lower, width, destination.data + y * destination.stride);
}

bool IsStretchFactor(int64_t factor) { return factor == 2 || factor == 4 || factor == 6 || factor == 8; }

}  // namespace

Result BK_PlaneUpsampleInt(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* source, BK_Plane* destination,
                           int64_t factor) {
  if (IsEmpty(source) || IsEmpty(destination) || !IsStretchFactor(factor)) return kErrorInvalidArgument;
  if (source->width > destination->width || source->height > destination->height) return kErrorInvalidArgument;
  const Samples<const uint8_t> from = {source->data, source->pitch, source->width, source->height};
  const Samples<uint8_t> to = {destination->data, destination->pitch, destination->width, destination->height};
  const bool split = pool != nullptr && to.height >= 64;
  MemBlock<uint8_t> work(memory, 2 * to.width * (split ? BK_ThreadsGetCount(pool) : 1));
  if (!work) return kErrorNoMemory;
  const auto band = [&](int64_t i, int64_t top, int64_t bottom) -> Result {
    BK_UpsampleKernel(from, to, static_cast<int32_t>(factor), top, bottom, work.get() + i * 2 * to.width);
    return kOk;
  };
  return split ? kit::RunStripes(pool, to.height, 2 * factor, band) : band(0, 0, to.height);
}

namespace {

// Enlarges by a whole factor; -1 when there is none that fits.
Result EnlargeByFactor(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* source, BK_Plane* destination) {
  const int64_t factor = destination->width / source->width;
  if (factor != destination->height / source->height || destination->width - source->width * factor >= factor)
    return -1;
  if (IsStretchFactor(factor)) return BK_PlaneUpsampleInt(memory, pool, source, destination, factor);
  if (factor != 16 && factor != 32 && factor != 64) return -1;
  OwnedPlane half_way(memory, source->width * factor / 8, source->height * factor / 8);
  if (!half_way) return kErrorNoMemory;
  TRY(BK_PlaneUpsampleInt(memory, pool, source, half_way.get(), factor / 8));
  return BK_PlaneUpsampleInt(memory, pool, half_way.get(), destination, 8);
}

bool ReduceByFactor(const BK_Plane* source, BK_Plane* destination) {
  const int64_t factor = source->width / destination->width;
  if (factor != source->height / destination->height || source->width - destination->width * factor >= factor)
    return false;
  for (int64_t y = 0; y < destination->height; ++y) {
    const uint8_t* from = source->data + y * factor * source->pitch;
    uint8_t* to = destination->data + y * destination->pitch;
    for (int64_t x = 0; x < destination->width; ++x) to[x] = from[x * factor];
  }
  return true;
}

}  // namespace

Result BK_ResizePlane(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* source, BK_Plane* destination,
                      int32_t mode) {
  if (IsEmpty(source) || IsEmpty(destination)) return kErrorInvalidArgument;
  const int64_t sw = source->width, sh = source->height, dw = destination->width, dh = destination->height;
  if (sw == dw && sh == dh) return BK_PlaneCopy(source, destination);
  if (mode != 1 && mode != 2) {
    BK_ResizePlaneQ8(source->data, source->pitch, sw, sh, destination->data, destination->pitch, dw, dh, 0);
    return kOk;
  }
  if (mode == 2 && sw <= dw && sh <= dh) {
    const Result result = EnlargeByFactor(memory, pool, source, destination);
    if (result != -1) return result;
  }
  if (mode == 2 && sw > dw && sh > dh && ReduceByFactor(source, destination)) return kOk;
  return BK_PlaneResizeBilinear(memory, source, destination);
}

// ---- Buffers ----

Result BK_ResizeBuffer(TMemHandle memory, const BK_Buffer* source, BK_Buffer* destination, int32_t mode) {
  if (source == nullptr || destination == nullptr || source->code != destination->code) return kErrorInvalidArgument;
  if (source->width < 1 || source->height < 1) return kErrorInvalidArgument;
  const int32_t width = destination->width;
  if (source->code == kit::kU8) {
    if (mode == 2) return kErrorUnsupportedFormat;
    if (mode != 0 && mode != 1) return kOk;
    const int64_t work_bytes = int64_t{16} * width;
    MemBlock<uint8_t> work(memory, work_bytes);
    if (!work) return kErrorNoMemory;
    const auto resize = mode == 0 ? RSZ_ResizePlaneNearest : RSZ_ResizePlaneBilinear;
    return resize(work.get(), static_cast<int32_t>(work_bytes), source->data, source->width, source->height,
                  source->stride, destination->data, width, destination->height, destination->stride);
  }
  if (source->code != kit::kS16) return kOk;
  if (mode != 2) return kErrorUnsupportedFormat;
  const int32_t factor = width / source->width;
  if (factor != 2 && factor != 4) return kOk;
  MemBlock<int16_t> work(memory, int64_t{2} * width);
  if (!work) return kErrorNoMemory;
  BK_UpsampleKernel<int16_t>(
      {reinterpret_cast<const int16_t*>(source->data), source->stride, source->width, source->height},
      {reinterpret_cast<int16_t*>(destination->data), destination->stride, width, destination->height}, factor, 0,
      destination->height, work.get());
  return kOk;
}
