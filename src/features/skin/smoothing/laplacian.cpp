#include "features/skin/smoothing/laplacian.h"

#include <algorithm>
#include <utility>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "features/skin/smoothing/laplacian.cpp"
#include "hwy/foreach_target.h"
#include "hwy/highway.h"
#include "platform/saturate.h"

// Plain loops that the compiler turns into vectors; they stand here to be compiled for each processor.
HWY_BEFORE_NAMESPACE();
namespace skin_soften {
namespace HWY_NAMESPACE {

// One blurred sample around each odd column. `row` has 2 * width entries.
void ReduceRow(const uint8_t* row, int64_t width, uint16_t* out) {
  for (int64_t x = 0; x + 1 < width; ++x)
    out[x] = static_cast<uint16_t>(row[2 * x] + 2 * row[2 * x + 1] + row[2 * x + 2]);
  const uint8_t* last = row + 2 * (width - 1);
  out[width - 1] = static_cast<uint16_t>(2 * last[0] + 2 * last[1]);
}

void BlurRows(const uint16_t* above, const uint16_t* middle, const uint16_t* below, int64_t width, uint8_t* out) {
  for (int64_t x = 0; x < width; ++x) out[x] = static_cast<uint8_t>((above[x] + 2 * middle[x] + below[x] + 8) >> 4);
}

// Twice the width and brightness: samples land on odd columns, even ones lie between two.
void ExpandRow(const uint8_t* row, int64_t width, uint16_t* out) {
  out[0] = out[1] = static_cast<uint16_t>(2 * row[0]);
  for (int64_t x = 1; x < width; ++x) {
    out[2 * x] = static_cast<uint16_t>(row[x - 1] + row[x]);
    out[2 * x + 1] = static_cast<uint16_t>(2 * row[x]);
  }
}

// Rounded once and at the end: else a small change of the half-size plane comes out as none or as twice as much, which
// shows as grain.
HWY_INLINE int32_t Expanded(uint16_t above, uint16_t below) { return (above + below + 2) >> 2; }

void SubtractRows(const uint8_t* source, const uint16_t* above, const uint16_t* below, int64_t width, int8_t* detail) {
  for (int64_t x = 0; x < width; ++x) {
    const int32_t difference = source[x] - Expanded(above[x], below[x]);
    detail[x] = static_cast<int8_t>(std::clamp(difference, -128, 127));
  }
}

void AddRows(const int8_t* detail, const uint16_t* above, const uint16_t* below, int64_t width, int32_t gain,
             uint8_t* out) {
  for (int64_t x = 0; x < width; ++x) {
    const int32_t sum = Expanded(above[x], below[x]) + ((detail[x] * gain + 128) >> 8);
    out[x] = Byte(sum);
  }
}

void AddRowsMasked(const int8_t* detail, const uint16_t* above, const uint16_t* below, const uint8_t* mask,
                   int32_t shift, int64_t width, int32_t gain, uint8_t* out) {
  for (int64_t x = 0; x < width; ++x) {
    const int32_t d = detail[x], m = d < 0 ? mask[x >> shift] * 186 >> 8 : mask[x >> shift];
    const int32_t own = ((256 - m) * 256 + gain * m + 128) >> 8;
    out[x] = Byte(Expanded(above[x], below[x]) + ((d * own + 128) >> 8));
  }
}

}  // namespace HWY_NAMESPACE
}  // namespace skin_soften
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace skin_soften {
namespace {

HWY_EXPORT(ReduceRow);
HWY_EXPORT(BlurRows);
HWY_EXPORT(ExpandRow);
HWY_EXPORT(SubtractRows);
HWY_EXPORT(AddRows);
HWY_EXPORT(AddRowsMasked);

// Runs use(y, above, below) for every row of twice the height, with the two rows that it lies between.
template <typename Use>
Result ForExpandedRows(TMemHandle memory, const BK_Plane& half, int64_t height, Use&& use) {
  MemBlock<uint16_t> block(memory, 4 * half.width);
  if (!block) return kErrorNoMemory;
  uint16_t *previous = block.get(), *current = previous + 2 * half.width;
  for (int64_t y = 0; y < half.height; ++y) {
    HWY_DYNAMIC_DISPATCH(ExpandRow)(half.data + y * half.pitch, half.width, current);
    use(2 * y, y > 0 ? previous : current, current);
    if (2 * y + 1 < height) use(2 * y + 1, current, current);
    std::swap(previous, current);
  }
  return kOk;
}

}  // namespace
}  // namespace skin_soften

using namespace skin_soften;

Result SkinSoften_PyrDown(TMemHandle memory, const BK_Plane* source, BK_Plane* half) {
  const int64_t width = (source->width + 1) / 2, height = (source->height + 1) / 2;
  if (half->width != width || half->height != height) return kErrorInvalidArgument;
  MemBlock<uint8_t> padded(memory, 2 * width);  // a source row of even length
  MemBlock<uint16_t> reduced(memory, 3 * width);
  if (!padded || !reduced) return kErrorNoMemory;
  const auto reduce = [&](int64_t y, uint16_t* out) {
    const uint8_t* row = source->data + std::min(y, source->height - 1) * source->pitch;
    if ((source->width & 1) != 0) {
      std::copy_n(row, source->width, padded.get());
      padded[source->width] = row[source->width - 1];
      row = padded.get();
    }
    HWY_DYNAMIC_DISPATCH(ReduceRow)(row, width, out);
  };

  uint16_t *above = reduced.get(), *middle = above + width, *below = middle + width;
  reduce(0, above);
  for (int64_t y = 0; y < height; ++y) {
    reduce(2 * y + 1, middle);
    if (y + 1 < height)
      reduce(2 * y + 2, below);
    else  // mirrored
      std::copy_n(above, width, below);
    HWY_DYNAMIC_DISPATCH(BlurRows)(above, middle, below, width, half->data + y * half->pitch);
    std::swap(above, below);
  }
  return kOk;
}

Result SkinSoften_LaplacianSplit(TMemHandle memory, const BK_Plane* source, SkinSoftenLaplacianLevel* level) {
  if (source->width < 3 || source->height < 3) return kErrorInvalidArgument;
  level->low = OwnedPlane(memory, (source->width + 1) / 2, (source->height + 1) / 2);
  level->detail =
      OwnedBuffer(memory, kit::kS8, static_cast<int32_t>(source->width), static_cast<int32_t>(source->height));
  if (!level->low || !level->detail) return kErrorNoMemory;
  TRY(SkinSoften_PyrDown(memory, source, level->low.get()));
  const BK_Buffer& detail = *level->detail;
  return ForExpandedRows(memory, *level->low, source->height,
                         [&](int64_t y, const uint16_t* above, const uint16_t* below) {
                           HWY_DYNAMIC_DISPATCH(SubtractRows)
                           (source->data + y * source->pitch, above, below, source->width,
                            reinterpret_cast<int8_t*>(detail.data) + y * detail.stride);
                         });
}

Result SkinSoften_LaplacianMerge(TMemHandle memory, const SkinSoftenLaplacianLevel* level, int64_t detail_gain,
                                 BK_Plane* out, const BK_Plane* mask, int64_t scale) {
  const BK_Buffer& detail = *level->detail;
  if (out->width != detail.width || out->height != detail.height) return kErrorInvalidArgument;
  const int32_t gain = static_cast<int32_t>(detail_gain * 256 / 100);
  int32_t shift = 0;
  while (int64_t{1} << shift < scale) ++shift;
  return ForExpandedRows(memory, *level->low, out->height,
                         [&](int64_t y, const uint16_t* above, const uint16_t* below) {
                           const int8_t* row = reinterpret_cast<const int8_t*>(detail.data) + y * detail.stride;
                           uint8_t* to = out->data + y * out->pitch;
                           if (mask == nullptr)
                             HWY_DYNAMIC_DISPATCH(AddRows)(row, above, below, out->width, gain, to);
                           else
                             HWY_DYNAMIC_DISPATCH(AddRowsMasked)
                           (row, above, below, mask->data + (y >> shift) * mask->pitch, shift, out->width, gain, to);
                         });
}
#endif
