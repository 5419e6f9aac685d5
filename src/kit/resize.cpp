#include "kit/resize.h"

#include <algorithm>
#include <bit>

#include "imgconv/resize/resize.h"
#include "kit/convert.h"
#include "kit/layout.h"
#include "kit/mask.h"
#include "kit/strips.h"
#include "platform/saturate.h"

namespace {

bool IsEmpty(const BK_Plane* plane) { return plane == nullptr || plane->width < 1 || plane->height < 1; }

// Steps of numerator / denominator, rounded down at every position, without a division for each.
class Steps {
 public:
  Steps(int64_t numerator, int64_t denominator)
      : whole_(numerator / denominator), rest_(numerator % denominator), denominator_(denominator) {}
  int64_t position() const { return position_; }
  void Next() {
    position_ += whole_;
    fraction_ += rest_;
    if (fraction_ >= denominator_) {
      fraction_ -= denominator_;
      ++position_;
    }
  }

 private:
  int64_t whole_, rest_, denominator_, position_ = 0, fraction_ = 0;
};

// The nearest sample by 16.16 steps from 0.
void PickNearest(const uint8_t* source, int64_t source_pitch, const kit::Component& component, uint64_t step_x,
                 uint64_t step_y, uint8_t* destination, int64_t pitch, int64_t width, int64_t height) {
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* from = source + static_cast<int64_t>(y * step_y >> 16) * source_pitch;
    uint8_t* to = destination + y * pitch;
    uint64_t at = 0;
    if (component.period == 1 && component.bytes == 1) {
      for (int64_t x = 0; x < width; ++x, at += step_x) to[x] = from[at >> 16];
    } else {
      for (int64_t x = 0; x < width; ++x, at += step_x)
        to[x] = from[kit::ByteOf(component, static_cast<int64_t>(at >> 16))];
    }
  }
}

}  // namespace

// ---- Planes ----

Result BK_PlaneResizeNearest(const BK_Plane* source, BK_Plane* destination) {
  if (IsEmpty(source) || IsEmpty(destination)) return kErrorInvalidArgument;
  const int64_t width = destination->width, height = destination->height;
  PickNearest(source->data, source->pitch, {0, 1, 1, {}}, (source->width << 16) / width,
              (source->height << 16) / height, destination->data, destination->pitch, width, height);
  const auto scaled = [](int64_t position, int64_t to, int64_t from) {
    return static_cast<int32_t>(position * to / from);
  };
  const BK_Rect& rect = source->rect;
  destination->rect = {scaled(rect.left, width, source->width), scaled(rect.top, height, source->height),
                       scaled(rect.right, width, source->width), scaled(rect.bottom, height, source->height)};
  return 0;
}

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
void Stretch(const Samples<const Sample>& source, const Samples<Sample>& destination, int32_t factor, int64_t top,
             int64_t bottom, Sample* work) {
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
    Stretch(from, to, static_cast<int32_t>(factor), top, bottom, work.get() + i * 2 * to.width);
    return 0;
  };
  return split ? BK_RunStripes(pool, to.height, 2 * factor, band) : band(0, 0, to.height);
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
  const Result result = BK_PlaneUpsampleInt(memory, pool, source, half_way.get(), factor / 8);
  return result != 0 ? result : BK_PlaneUpsampleInt(memory, pool, half_way.get(), destination, 8);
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
    return 0;
  }
  if (mode == 2 && sw <= dw && sh <= dh) {
    const Result result = EnlargeByFactor(memory, pool, source, destination);
    if (result != -1) return result;
  }
  if (mode == 2 && sw > dw && sh > dh && ReduceByFactor(source, destination)) return 0;
  return BK_PlaneResizeBilinear(memory, source, destination);
}

// ---- Buffers ----

Result BK_ResizeBuffer(TMemHandle memory, const BK_Buffer* source, BK_Buffer* destination, int32_t mode) {
  if (source == nullptr || destination == nullptr || source->code != destination->code) return kErrorInvalidArgument;
  if (source->width < 1 || source->height < 1) return kErrorInvalidArgument;
  const int32_t width = destination->width;
  if (source->code == BK_U8) {
    if (mode == 2) return kErrorUnsupportedFormat;
    if (mode != 0 && mode != 1) return 0;
    const int64_t work_bytes = int64_t{16} * width;
    MemBlock<uint8_t> work(memory, work_bytes);
    if (!work) return kErrorNoMemory;
    const auto resize = mode == 0 ? RSZ_ResizePlaneNearest : RSZ_ResizePlaneBilinear;
    return resize(work.get(), static_cast<int32_t>(work_bytes), source->data, source->width, source->height,
                  source->stride, destination->data, width, destination->height, destination->stride);
  }
  if (source->code != BK_S16) return 0;
  if (mode != 2) return kErrorUnsupportedFormat;
  const int32_t factor = width / source->width;
  if (factor != 2 && factor != 4) return 0;
  MemBlock<int16_t> work(memory, int64_t{2} * width);
  if (!work) return kErrorNoMemory;
  Stretch<int16_t>({reinterpret_cast<const int16_t*>(source->data), source->stride, source->width, source->height},
                   {reinterpret_cast<int16_t*>(destination->data), destination->stride, width, destination->height},
                   factor, 0, destination->height, work.get());
  return 0;
}

// ---- Raw planes ----

namespace {

using Row = const uint8_t*;

void NearestQ8(const uint8_t* source, int64_t source_pitch, int64_t sw, int64_t sh, uint8_t* destination, int64_t pitch,
               int64_t dw, int64_t dh) {
  const int64_t step = ((dw >> 1) + (sw << 8)) / dw;
  Steps rows(sh, dh);
  for (int64_t y = 0; y < dh; ++y, rows.Next()) {
    Row from = source + rows.position() * source_pitch;
    uint8_t* to = destination + y * pitch;
    int64_t at = 128;
    // The rounded step may lead past the row's end.
    for (int64_t x = 0; x < dw; ++x, at += step) to[x] = from[std::min(at >> 8, sw - 1)];
  }
}

uint8_t MixQ8(Row upper, Row lower, int64_t x0, int64_t x1, int32_t fx, int32_t fy) {
  const int32_t top = upper[x0] * (256 - fx) + upper[x1] * fx, bottom = lower[x0] * (256 - fx) + lower[x1] * fx;
  return static_cast<uint8_t>((top * (256 - fy) + bottom * fy) >> 16);
}

void BilinearQ8(const uint8_t* source, int64_t source_pitch, int64_t sw, int64_t sh, uint8_t* destination,
                int64_t pitch, int64_t dw, int64_t dh) {
  // Smaller pictures are stepped through exactly, larger ones with one rounded step.
  const bool smaller = sw >= dw && sh >= dh;
  Steps rows(smaller ? sh * 256 : (sh << 8) / dh, smaller ? dh : 1);
  for (int64_t y = 0; y < dh; ++y, rows.Next()) {
    const int64_t y0 = rows.position() >> 8, y1 = std::min(y0 + 1, sh - 1);
    const auto fy = static_cast<int32_t>(rows.position() & 255);
    Row upper = source + y0 * source_pitch, lower = source + y1 * source_pitch;
    uint8_t* to = destination + y * pitch;
    Steps columns(smaller ? sw * 256 : (sw << 8) / dw, smaller ? dw : 1);
    for (int64_t x = 0; x < dw; ++x, columns.Next()) {
      const int64_t x0 = columns.position() >> 8, x1 = std::min(x0 + 1, sw - 1);
      const auto fx = static_cast<int32_t>(columns.position() & 255);
      to[x] = smaller || (x0 < x1 && y0 < y1) ? MixQ8(upper, lower, x0, x1, fx, fy) : upper[x0];
    }
  }
}

void LargestAndMiddle(const uint8_t* source, int64_t source_pitch, int64_t sw, int64_t sh, uint8_t* destination,
                      int64_t pitch, int64_t dw, int64_t dh) {
  for (int64_t y = 0, y0 = 0, y1; y < dh; ++y, y0 = y1) {
    y1 = std::min((y + 1) * sh / dh, sh);
    for (int64_t x = 0, x0 = 0, x1; x < dw; ++x, x0 = x1) {
      x1 = std::min((x + 1) * sw / dw, sw);
      uint8_t largest = 0;
      for (int64_t j = y0; j < y1; ++j) {
        Row row = source + j * source_pitch;
        for (int64_t i = x0; i < x1; ++i) largest = std::max(largest, row[i]);
      }
      const uint8_t middle = source[(y0 + y1) / 2 * source_pitch + (x0 + x1) / 2];
      destination[y * pitch + x] = static_cast<uint8_t>((largest + middle) >> 1);
    }
  }
}

}  // namespace

void BK_ResizePlaneQ8(const uint8_t* source, int64_t source_pitch, int64_t source_width, int64_t source_height,
                      uint8_t* destination, int64_t destination_pitch, int64_t destination_width,
                      int64_t destination_height, uint32_t mode) {
  if (source_width < 1 || source_height < 1 || destination_width < 1 || destination_height < 1) return;
  const auto run = [&](auto resize) {
    resize(source, source_pitch, source_width, source_height, destination, destination_pitch, destination_width,
           destination_height);
  };
  if (source_width == destination_width && source_height == destination_height) {
    BK_CopyRows(destination, destination_pitch, source, source_pitch, source_width, source_height);
  } else if (mode == 0) {
    run(NearestQ8);
  } else if (mode == 1) {
    run(BilinearQ8);
  } else if (mode == 2 && source_width >= destination_width && source_height >= destination_height) {
    run(LargestAndMiddle);
  }
}

void BK_ResizePlaneDouble(const uint8_t* source, int64_t source_pitch, int64_t source_width, int64_t source_height,
                          uint8_t* destination, int64_t destination_pitch, int64_t destination_width,
                          int64_t destination_height, uint32_t mode) {
  const int64_t sw = source_width, sh = source_height, dw = destination_width, dh = destination_height;
  if (sw < 1 || sh < 1 || dw < 1 || dh < 1) return;
  if (sw == dw && sh == dh)
    return BK_CopyRows(destination, destination_pitch, source, source_pitch, source_width, source_height);
  if (mode == 0) {
    const int64_t step_x = ((sw << 16) + 32768) / dw, step_y = ((sh << 16) | 32768) / dh;
    for (int64_t y = 0; y < dh; ++y) {
      Row from = source + std::min(y * step_y >> 16, sh - 1) * source_pitch;
      for (int64_t x = 0; x < dw; ++x)
        destination[y * destination_pitch + x] = from[std::min(x * step_x >> 16, sw - 1)];
    }
  } else if (mode == 1) {
    const double scale_x = static_cast<double>(sw) / static_cast<double>(dw);
    const double scale_y = static_cast<double>(sh) / static_cast<double>(dh);
    for (int64_t y = 0; y < dh; ++y) {
      const double fy = static_cast<double>(y) * scale_y;
      const int64_t y0 = std::min(static_cast<int64_t>(fy), sh - 1), y1 = std::min(y0 + 1, sh - 1);
      const double ty = fy - static_cast<double>(y0);
      Row upper = source + y0 * source_pitch, lower = source + y1 * source_pitch;
      for (int64_t x = 0; x < dw; ++x) {
        const double fx = static_cast<double>(x) * scale_x;
        const int64_t x0 = std::min(static_cast<int64_t>(fx), sw - 1), x1 = std::min(x0 + 1, sw - 1);
        const double tx = fx - static_cast<double>(x0);
        const auto top = static_cast<int32_t>(upper[x0] * (1 - tx) + upper[x1] * tx);
        const auto bottom = static_cast<int32_t>(lower[x0] * (1 - tx) + lower[x1] * tx);
        destination[y * destination_pitch + x] = SaturatingTruncate<uint8_t>(top * (1 - ty) + bottom * ty);
      }
    }
  }
}

// ---- Pictures ----

namespace {

using kit::Pixels;

constexpr int64_t kStrip = kit::kStripPixels;  // destination pixels at a time

// The mean of `step_x` x `step_y` pixels for each of `count` ones. `sums` has room for them.
void MeanRow(const Pixels& from, int component, int64_t x, int64_t y, int64_t step_x, int64_t step_y, int64_t count,
             uint8_t* out) {
  uint8_t samples[kStrip];
  int64_t sums[kStrip] = {};
  for (int64_t j = 0; j < step_y; ++j)
    for (int64_t i = 0; i < step_x; ++i) {
      kit::LoadRow(from, component, x + i, y + j, step_x, count, samples);
      for (int64_t k = 0; k < count; ++k) sums[k] += samples[k];
    }
  for (int64_t k = 0; k < count; ++k) out[k] = static_cast<uint8_t>(sums[k] / (step_x * step_y));
}

bool IsAveraged(uint32_t source, uint32_t destination) {
  return source == BK_FMT_UYVY || source == BK_FMT_YVYU_TURNED || (source == BK_FMT_YUYV && destination == BK_FMT_YUYV);
}

// Into BK_FMT_YUV.
void ScaleToYuv(const Pixels& from, const Pixels& to, int64_t step_x, int64_t step_y) {
  const bool averaged = IsAveraged(from.layout->code, to.layout->code);
  const bool colours = !from.layout->yuv;
  uint8_t samples[kStrip];
  for (int64_t y = 0; y < to.height; ++y)
    for (int64_t x = 0; x < to.width; x += kStrip) {
      const int64_t count = std::min(kStrip, to.width - x);
      if (colours) {
        for (int64_t i = x; i < x + count; ++i) {
          uint32_t rgb = kit::ReadPixel(from, i * step_x, y * step_y), yuv;
          if (from.layout->blue_first) rgb = (rgb & 255) << 16 | (rgb & 0xFF00) | rgb >> 16;
          BK_RgbToYuv(rgb, &yuv);
          kit::WritePixel(to, i, y, yuv);
        }
        continue;
      }
      if (step_x == 1 && step_y == 1) {
        kit::Strip strip;
        kit::LoadStrip(from, x, y, count, &strip);
        kit::StoreStrip(to, x, y, count, strip);
        continue;
      }
      for (int c = 0; c < 3; ++c) {
        if (averaged) {
          MeanRow(from, c, x * step_x, y * step_y, step_x, step_y, count, samples);
        } else {
          kit::LoadRow(from, c, x * step_x, y * step_y, step_x, count, samples);
        }
        kit::StoreRow(to, c, x, y, count, samples);
      }
    }
}

// BK_FMT_YUYV at its own format: two pixels share the mean of their chroma.
void ScaleYuyv(const Pixels& from, const Pixels& to, int64_t step_x, int64_t step_y) {
  uint8_t samples[kStrip];
  for (int64_t y = 0; y < to.height; ++y)
    for (int64_t x = 0; x < to.width; x += kStrip) {
      const int64_t count = std::min(kStrip, to.width - x);
      MeanRow(from, 0, x * step_x, y * step_y, step_x, step_y, count, samples);
      kit::StoreRow(to, 0, x, y, count, samples);
      for (int c = 1; c < 3; ++c) {
        MeanRow(from, c, x * step_x, y * step_y, 2 * step_x, step_y, count / 2, samples);
        kit::StoreRow(to, c, x / 2, y, count / 2, samples);
      }
    }
}

// Pixel by pixel: where chroma is shared, the last pixel of a block leaves its own.
void ScaleSample(const Pixels& from, const Pixels& to, int64_t step_x, int64_t step_y) {
  const kit::Layout& layout = *to.layout;
  const int64_t block_x = 1 << layout.chroma_x, block_y = 1 << layout.chroma_y;
  kit::Strip strip;
  uint8_t samples[kStrip];
  for (int64_t y = 0; y < to.height; ++y)
    for (int64_t x = 0; x < to.width; x += kStrip) {
      const int64_t count = std::min(kStrip, to.width - x);
      if (step_x == 1 && step_y == 1 && block_x == 2 && layout.components == 3) {
        kit::LoadStrip(from, x, y, count, &strip);
        if (y % block_y == block_y - 1) {
          for (int c = 1; c < 3; ++c)
            for (int64_t i = 0; i < count / 2; ++i) strip.samples[c][i] = strip.samples[c][2 * i + 1];
          kit::StoreShared(to, x, y, count, strip.samples[0], strip.samples[1], strip.samples[2]);
        } else {
          kit::StoreRow(to, 0, x, y, count, strip.samples[0]);
        }
        continue;
      }
      kit::LoadRow(from, 0, x * step_x, y * step_y, step_x, count, samples);
      kit::StoreRow(to, 0, x, y, count, samples);
      if (layout.components == 1 || y % block_y != block_y - 1) continue;
      for (int c = 1; c < 3; ++c) {
        kit::LoadRow(from, c, (x + block_x - 1) * step_x, y * step_y, block_x * step_x, count / block_x, samples);
        kit::StoreRow(to, c, x / block_x, y / block_y, count / block_x, samples);
      }
    }
}

}  // namespace

void BK_DownscaleImage(const BK_Image* source, BK_Image* destination, int64_t factor_x, int64_t factor_y) {
  if (source == nullptr || destination == nullptr || factor_x < 1 || factor_y < 1) return;
  const Pixels from = kit::PixelsOf(*source);
  Pixels to = kit::PixelsOf(*destination);
  if (from.layout == nullptr || to.layout == nullptr) return;
  to.width = std::min(to.width, from.width / factor_x);
  to.height = std::min(to.height, from.height / factor_y);
  const uint32_t source_code = from.layout->code, destination_code = to.layout->code;
  if (source_code == BK_FMT_YUYV && destination_code == BK_FMT_YUYV) {
    if (factor_x == 1 && factor_y == 1) {
      BK_CopyImage(source, destination);
    } else {
      ScaleYuyv(from, to, factor_x, factor_y);
    }
  } else if (destination_code == BK_FMT_YUV && from.layout->components != 1) {
    ScaleToYuv(from, to, factor_x, factor_y);
  } else if (from.layout->yuv == to.layout->yuv && from.layout->blue_first == to.layout->blue_first &&
             from.layout->components >= to.layout->components && to.layout->components != 0) {
    ScaleSample(from, to, factor_x, factor_y);
  } else {
    for (int64_t y = 0; y < to.height; ++y)
      for (int64_t x = 0; x < to.width; ++x)
        kit::WritePixel(to, x, y, kit::ReadPixel(from, x * factor_x, y * factor_y));
  }
}

Result BK_ResampleLumaNearest(const BK_Image* image, uint8_t* destination, int64_t pitch, int64_t width,
                              int64_t height) {
  if (image == nullptr || destination == nullptr) return kErrorInvalidArgument;
  const Pixels pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr || !pixels.layout->yuv || pixels.layout->code == BK_FMT_YUV)
    return kErrorUnsupportedFormat;
  if (width < 1 || height < 1) return 0;
  PickNearest(pixels.plane[0], pixels.pitch[0], pixels.layout->component[0], (pixels.width << 16) / width,
              (pixels.height << 16) / height, destination, pitch, width, height);
  return 0;
}
