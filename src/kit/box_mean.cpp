#include "kit/box_mean.h"

#include <bit>

#include "kit/box_sums.h"
#include "kit/line_rows.h"
#include "kit/mask.h"

namespace {

using kit::BoxEdge;
using kit::BoxSamples;
using kit::BoxSums;
using kit::BoxWindow;

// Up to these a column of 8-bit samples fits into 15 and into 16 bits.
constexpr int64_t kMaxRadius15 = 63, kMaxRadius16 = 128;

int64_t Area(int64_t radius) { return (2 * radius + 1) * (2 * radius + 1); }

// How the sums of 8-bit samples become means. The first row of every strip is divided, the others multiply by the
// area's reciprocal.
struct ByteRule {
  int32_t shift;  // the reciprocal's
  bool rounded;
  void (*windows)(const uint16_t* columns, int64_t side, int64_t count, uint32_t factor, uint8_t* out);

  uint32_t Reciprocal(int64_t area) const { return static_cast<uint32_t>((int64_t{1} << shift) / area); }

  void Divide(const uint32_t* sums, int64_t width, int64_t area, uint8_t* out) const {
    kit::DivideSums(sums, rounded ? static_cast<int32_t>(area / 2) : 0, area, width, out);
  }
  void Multiply(const uint32_t* sums, int64_t width, int64_t area, uint8_t* out) const {
    const uint32_t half = rounded ? 1u << (shift - 1) : 0, reciprocal = Reciprocal(area);
    for (int64_t x = 0; x < width; ++x) out[x] = static_cast<uint8_t>((sums[x] * reciprocal + half) >> shift);
  }
};

constexpr ByteRule kRounded = {22, true, kit::MeanWindowsRounded22}, kTruncated = {20, false, kit::MeanWindows20};

struct Bytes {
  const uint8_t* source;
  int64_t source_pitch, width, height;
  uint8_t* destination;
  int64_t destination_pitch;
};

template <typename Column>
void BK_BoxMeanStrip(const Bytes& bytes, int64_t radius, const ByteRule& rule, int64_t top, int64_t bottom,
                     uint8_t* work) {
  BoxSums<BoxSamples<uint8_t>, Column> sums({bytes.source, bytes.source_pitch}, bytes.width, bytes.height,
                                            {radius, radius}, BoxEdge::kRepeat, work);
  const int64_t area = Area(radius);
  const auto row = [&bytes](int64_t y) { return bytes.destination + y * bytes.destination_pitch; };
  rule.Divide(sums.Row(top), bytes.width, area, row(top));
  if constexpr (std::is_same_v<Column, uint16_t>) {
    if (radius <= kMaxRadius15) {
      const uint32_t reciprocal = rule.Reciprocal(area);
      for (int64_t y = top + 1; y < bottom; ++y)
        rule.windows(sums.Columns(y), 2 * radius + 1, bytes.width, reciprocal, row(y));
      return;
    }
  }
  for (int64_t y = top + 1; y < bottom; ++y) rule.Multiply(sums.Row(y), bytes.width, area, row(y));
}

// One strip for each worker, or one in all.
Result MeanOfBytes(TMemHandle memory, BK_ThreadPool* pool, bool split, Bytes bytes, int64_t radius,
                   const ByteRule& rule) {
  const int64_t strips = split ? BK_ThreadsGetCount(pool) : 1;
  const int64_t work_bytes = BoxSums<BoxSamples<uint8_t>, uint32_t>::WorkBytes(bytes.width, {radius, radius});
  MemBlock<uint8_t> work(memory, strips * work_bytes);
  OwnedPlane copy;
  if (bytes.source == bytes.destination) {
    copy = OwnedPlane(memory, bytes.width, bytes.height);
    if (!copy) return kErrorNoMemory;
    BK_CopyRows(copy->data, copy->pitch, bytes.source, bytes.source_pitch, bytes.width, bytes.height);
    bytes.source = copy->data;
    bytes.source_pitch = copy->pitch;
  }
  if (!work) return kErrorNoMemory;
  const auto strip = [&](int64_t i, int64_t top, int64_t bottom) -> Result {
    const auto mean = radius <= kMaxRadius16 ? BK_BoxMeanStrip<uint16_t> : BK_BoxMeanStrip<uint32_t>;
    mean(bytes, radius, rule, top, bottom, work.get() + i * work_bytes);
    return kOk;
  };
  return split ? kit::RunStripes(pool, bytes.height, 1, strip) : strip(0, 0, bytes.height);
}

}  // namespace

Result BK_BoxMeanParallel(TMemHandle memory, BK_ThreadPool* pool, const BK_Plane* source, BK_Plane* destination,
                          int64_t radius) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  const int64_t width = source->width, height = source->height;
  if (width != destination->width || height != destination->height) return kErrorInvalidArgument;
  if (radius <= 0 || width <= 2 * radius || height <= 2 * radius) return kOk;
  const bool split = pool != nullptr && 2 * radius + 1 < height / 8;
  return MeanOfBytes(memory, pool, split,
                     {source->data, source->pitch, width, height, destination->data, destination->pitch}, radius,
                     kRounded);
}

Result BK_BoxMean8(TMemHandle memory, const uint8_t* source, int32_t pitch, int32_t width, int32_t height,
                   uint8_t* destination, int32_t radius) {
  if (radius <= 0 || width <= 2 * int64_t{radius} + 1 || height <= 2 * int64_t{radius} + 1) return kOk;
  return MeanOfBytes(memory, nullptr, false, {source, pitch, width, height, destination, pitch}, radius, kTruncated);
}

Result BK_BoxMeanPaddedParallel(TMemHandle memory, BK_ThreadPool* pool, const uint8_t* source, uint8_t* destination,
                                int32_t pitch, int32_t width, int32_t height, int32_t radius) {
  if (source == nullptr || destination == nullptr || radius < 0) return kErrorInvalidArgument;
  if (width < 1 || height < 1) return kOk;
  return MeanOfBytes(memory, pool, true, {source, pitch, width, height, destination, pitch}, radius, kTruncated);
}

// ---- Other elements ----

namespace {

// Divides exactly.
template <typename Sample>
Result MeanOfElements(TMemHandle memory, const Sample* source, int64_t source_stride, int64_t width, int64_t height,
                      Sample* destination, int64_t destination_stride, int64_t radius, int64_t half) {
  using Sums = BoxSums<BoxSamples<Sample>>;
  const BoxWindow window = {radius, radius};
  MemBlock<uint8_t> work(memory, Sums::WorkBytes(width, window));
  MemBlock<Sample> copy;
  if (source == destination) {
    copy = MemBlock<Sample>(memory, width * height);
    if (!copy) return kErrorNoMemory;
    constexpr int64_t bytes = sizeof(Sample);
    BK_CopyRows(copy.get(), width * bytes, source, source_stride * bytes, width * bytes, height);
    source = copy.get();
    source_stride = width;
  }
  if (!work) return kErrorNoMemory;
  Sums sums({source, source_stride}, width, height, window, BoxEdge::kRepeat, work.get());
  for (int64_t y = 0; y < height; ++y)
    kit::DivideSums(sums.Row(y), static_cast<int32_t>(half), Area(radius), width, destination + y * destination_stride);
  return kOk;
}

template <typename Sample>
Result MeanOfBuffer(TMemHandle memory, const BK_Buffer* source, BK_Buffer* destination, int64_t radius) {
  return MeanOfElements(memory, reinterpret_cast<const Sample*>(source->data), source->stride, source->width,
                        source->height, reinterpret_cast<Sample*>(destination->data), destination->stride, radius,
                        Area(radius) / 2);
}

}  // namespace

Result BK_BoxMeanBuffer(TMemHandle memory, BK_ThreadPool* pool, const BK_Buffer* source, BK_Buffer* destination,
                        int64_t radius) {
  if (source == nullptr || destination == nullptr || source->code != destination->code) return kErrorInvalidArgument;
  if (source->code == kit::kU8) return BK_BoxFilterBuffer(memory, pool, source, destination, radius);
  if (source->code != kit::kU16 && source->code != kit::kS16) return kErrorUnsupportedFormat;
  if (source->width != destination->width || source->height != destination->height || radius < 0)
    return kErrorInvalidArgument;
  if (source->width < 1 || source->height < 1) return kOk;
  const auto mean = source->code == kit::kU16 ? MeanOfBuffer<uint16_t> : MeanOfBuffer<int16_t>;
  return mean(memory, source, destination, radius);
}

Result BK_BoxFilterBuffer(TMemHandle memory, BK_ThreadPool* pool, const BK_Buffer* source, BK_Buffer* destination,
                          int64_t radius) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  if (source->code != kit::kU8 || destination->code != kit::kU8) return kErrorInvalidArgument;
  const BK_Plane from = BK_BufferToPlane(source);
  BK_Plane to = BK_BufferToPlane(destination);
  return BK_BoxMeanParallel(memory, pool, &from, &to, radius);
}

Result BK_BoxMean32(TMemHandle memory, const int32_t* source, int32_t width, int32_t height, int32_t* destination,
                    int32_t radius) {
  if (radius < 1 || 2 * int64_t{radius} + 1 >= width || 2 * int64_t{radius} + 1 >= height) return kOk;
  return MeanOfElements(memory, source, width, width, height, destination, width, radius, 0);
}

// ---- Clipped windows ----

Result BK_BoxMeanClipped(TMemHandle memory, const uint8_t* source, int64_t source_pitch, int64_t source_code,
                         uint8_t* destination, int64_t destination_pitch, int64_t destination_code, int64_t width,
                         uint32_t height, uint32_t side) {
  if (source_code != kit::kU8 || destination_code != kit::kU8) return kErrorUnsupportedFormat;
  if (side < 1 || side >= width || side >= height) return kOk;
  const int64_t rows = height;
  const BoxWindow window = {side / 2, side - 1 - side / 2};
  using Sums = BoxSums<BoxSamples<uint8_t>>;
  MemBlock<uint8_t> work(memory, Sums::WorkBytes(width, window));
  OwnedPlane copy;
  if (source == destination) {
    copy = OwnedPlane(memory, width, rows);
    if (!copy) return kErrorNoMemory;
    BK_CopyRows(copy->data, copy->pitch, source, source_pitch, width, rows);
    source = copy->data;
    source_pitch = copy->pitch;
  }
  if (!work) return kErrorNoMemory;
  Sums sums({source, source_pitch}, width, rows, window, BoxEdge::kClip, work.get());
  const auto covered = [&window](int64_t at, int64_t end) {
    return std::min(at + window.after + 1, end) - std::max<int64_t>(at - window.before, 0);
  };
  for (int64_t y = 0; y < rows; ++y) {
    const uint32_t* row = sums.Row(y);
    uint8_t* out = destination + y * destination_pitch;
    const int64_t high = covered(y, rows);
    const auto at_border = [&](int64_t x) {
      const int64_t area = high * covered(x, width);
      out[x] = static_cast<uint8_t>((row[x] + area / 2) / area);
    };
    const int64_t first = window.before, end = width - window.after;
    for (int64_t x = 0; x < first; ++x) at_border(x);
    const int64_t area = high * side;
    if (high == side && std::has_single_bit(side)) {
      // Whole windows whose side is a power of two are not rounded.
      const int32_t shift = 2 * std::countr_zero(side);
      for (int64_t x = first; x < end; ++x) out[x] = static_cast<uint8_t>(row[x] >> shift);
    } else {
      kit::DivideSums(row + first, static_cast<int32_t>(area / 2), area, end - first, out + first);
    }
    for (int64_t x = end; x < width; ++x) at_border(x);
  }
  return kOk;
}

Result MK_BoxMeanPlane(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t side) {
  const int64_t width = source->width, height = source->height;
  if (side < 1 || side > width || side > height) return kOk;
  const BoxWindow window = {side / 2, side - 1 - side / 2};
  using Sums = BoxSums<BoxSamples<uint8_t>>;
  MemBlock<uint8_t> work(memory, Sums::WorkBytes(width, window));
  OwnedPlane copy;
  if (source->data == destination->data) {
    copy = OwnedPlane(memory, width, height);
    if (!copy) return kErrorNoMemory;
    BK_CopyRows(copy->data, copy->pitch, source->data, source->pitch, width, height);
    source = copy.get();
  }
  if (!work) return kErrorNoMemory;
  constexpr int kShift = 23;
  const auto area = static_cast<uint64_t>(side * side), factor = (uint64_t{1} << kShift) / area;
  const int shift = std::has_single_bit(area) ? std::countr_zero(area) : -1;
  Sums sums({source->data, source->pitch}, width, height, window, BoxEdge::kClip, work.get());
  for (int64_t y = 0; y < height; ++y) {
    const uint32_t* row = sums.Row(y);
    uint8_t* out = destination->data + y * destination->pitch;
    if (shift >= 0)
      for (int64_t x = 0; x < width; ++x) out[x] = static_cast<uint8_t>(row[x] >> shift);
    else
      for (int64_t x = 0; x < width; ++x) out[x] = static_cast<uint8_t>(row[x] * factor >> kShift);
  }
  return kOk;
}

Result BK_SmoothMaskRect(TMemHandle memory, const BK_Plane* source, BK_Plane* destination, int64_t side) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  if (source != destination) TRY(BK_PlaneCopy(source, destination));
  kit::Rect& rect = destination->rect;
  const auto more = static_cast<int32_t>(side / 2);
  rect = {rect.left - more, rect.top - more, rect.right + more, rect.bottom + more};
  BK_RectClip(&rect, 0, 0, destination->width, destination->height);
  if (kit::RectIsEmpty(rect) || side < 1) return kOk;
  uint8_t* start = destination->data + rect.top * destination->pitch + rect.left;
  return BK_BoxMeanClipped(memory, start, destination->pitch, kit::kU8, start, destination->pitch, kit::kU8,
                           rect.right - rect.left, static_cast<uint32_t>(rect.bottom - rect.top),
                           static_cast<uint32_t>(side));
}

void BK_IntegralImage(const uint8_t* source, uint32_t source_pitch, int32_t code, uint32_t* sums, uint32_t* square_sums,
                      int64_t table_stride, int64_t width, int64_t height) {
  if (code != kit::kU8 && code != kit::kS8) return;
  for (uint32_t* table : {sums, square_sums}) {
    if (table == nullptr) continue;
    std::fill_n(table, table_stride, 0);
    for (int64_t y = 0; y < height; ++y) {
      const uint8_t* row = source + y * source_pitch;
      const uint32_t* above = table + y * table_stride;
      uint32_t* out = table + (y + 1) * table_stride;
      uint32_t sum = 0;
      out[0] = 0;
      for (int64_t x = 0; x < width; ++x) {
        const int32_t value = code == kit::kU8 ? row[x] : static_cast<int8_t>(row[x]);
        sum += static_cast<uint32_t>(table == sums ? value : value * value);
        out[x + 1] = above[x + 1] + sum;
      }
    }
  }
}
