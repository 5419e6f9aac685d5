/*
 * Shrinks pictures by taking the mean of a box of source samples for each destination sample. The
 * area routines share one path: Check refuses bad pointers and sizes, Boxes works out the borders
 * once, and Mean sums each box. Check has to come first, because its demand for a smaller
 * destination keeps the boxes from being empty and Mean from dividing by zero. Chroma uses the
 * luma borders halved. RSZ_Decimate16SemiPlanar needs no Boxes, since it samples fixed spots in
 * each block.
 */
#include "imgconv/extras/downscale.h"

#include <algorithm>

#include "platform/memory.h"
#include "platform/result.h"

namespace {

// Where the boxes of the destination's columns and rows begin; box i ends where the next one begins.
class Boxes {
 public:
  Boxes(const ImageDesc& source, const ImageDesc& destination)
      : columns_(nullptr, int64_t{destination.width} + 1), rows_(nullptr, int64_t{destination.height} + 1) {
    // Without both tables the object tests false and its borders stay unset, so callers test it
    // before they ask for a box.
    if (!*this) return;
    Fill(columns_, source.width, destination.width);
    Fill(rows_, source.height, destination.height);
  }
  explicit operator bool() const { return columns_ && rows_; }
  int64_t column(int64_t i) const { return columns_[i]; }
  int64_t row(int64_t i) const { return rows_[i]; }

 private:
  static void Fill(const MemBlock<int64_t>& bounds, int32_t source, int32_t destination) {
    const double scale = static_cast<double>(source) / destination;
    // Each border is cut to a whole number and moved on by one, and the last is held to the
    // source's size. From 10 to 4 the scale is 2.5 and the borders are 1, 3, 6, 8 and 10, so the
    // boxes hold 2, 3, 2 and 2 samples.
    for (int32_t i = 0; i <= destination; ++i) bounds[i] = static_cast<int64_t>(i * scale) + 1;
    bounds[destination] = std::min<int64_t>(bounds[destination], source);
  }
  MemBlock<int64_t> columns_, rows_;
};

struct Box {
  int64_t left, right, top, bottom;  // samples; right and bottom are outside
};

// The truncated mean of every `step`-th byte. Whole groups of columns multiply by a single-precision reciprocal, which
// now and then gives one less.
uint8_t Mean(const uint8_t* data, int64_t pitch, int step, const Box& box, bool by_reciprocal) {
  int64_t sum = 0;
  for (int64_t y = box.top; y < box.bottom; ++y)
    for (int64_t x = box.left; x < box.right; ++x) sum += data[y * pitch + x * step];
  const int64_t count = (box.right - box.left) * (box.bottom - box.top);
  // Six samples that add up to 605 give 100 here, as the fraction is dropped.
  if (!by_reciprocal) return static_cast<uint8_t>(sum / count);
  const auto reciprocal = static_cast<float>(1.0 / static_cast<double>(count));
  return static_cast<uint8_t>(std::min(255, static_cast<int>(static_cast<float>(sum) * reciprocal)));
}

// Columns from the left that come in whole groups; none when the reduction is above 16.
int64_t Grouped(const ImageDesc& source, const ImageDesc& destination, int64_t group) {
  // With groups of 8, a destination of 100 columns has 96 grouped ones, and the last 4 use the
  // integer division. The split affects rounding, not which samples are read.
  return source.width > int64_t{16} * destination.width ? 0 : destination.width / group * group;
}

// Looks at pointers and sizes only; formats are left to the routines that depend on them.
int32_t Check(const ImageDesc* source, const ImageDesc* destination, int planes) {
  for (const ImageDesc* picture : {source, destination})
    for (int p = 0; p < planes; ++p)
      if (picture == nullptr || picture->plane[p] == nullptr) return kErrorGeneral;
  return destination->width < 1 || destination->height < 1 || destination->width >= source->width ||
                 destination->height >= source->height
             ? kErrorInvalidArgument
             : kOk;
}

void ReduceLuma(const ImageDesc& source, const ImageDesc& destination, const Boxes& boxes) {
  const int64_t grouped = Grouped(source, destination, 8);
  for (int64_t y = 0; y < destination.height; ++y)
    for (int64_t x = 0; x < destination.width; ++x)
      destination.plane[0][y * destination.pitch[0] + x] =
          Mean(source.plane[0], source.pitch[0], 1,
               {boxes.column(x), boxes.column(x + 1), boxes.row(y), boxes.row(y + 1)}, x < grouped);
}

// A chroma pitch of 0 means that it equals the luma pitch.
int64_t ChromaPitch(const ImageDesc& picture) { return picture.pitch[1] != 0 ? picture.pitch[1] : picture.pitch[0]; }

}  // namespace

int32_t RSZ_DownscaleAreaSemiPlanar(const ImageDesc* source, const ImageDesc* destination) {
  if (const int32_t refused = Check(source, destination, 2); refused != kOk) return refused;
  if (source->format != BELVISTA_NV21 || destination->format != BELVISTA_NV21) return kErrorInvalidArgument;
  const Boxes boxes(*source, *destination);
  if (!boxes) return kErrorNoMemory;
  ReduceLuma(*source, *destination, boxes);
  // Eight luma columns are four chroma pairs, so the luma limit is halved to count pairs.
  const int64_t grouped = Grouped(*source, *destination, 8) / 2;
  for (int64_t r = 0; r < destination->height / 2; ++r) {
    // Only the rows under the upper luma row of the pair. Below a reduction of 2 there may be none: then the nearest.
    const int64_t top = std::min<int64_t>(boxes.row(2 * r) / 2, source->height / 2 - 1);
    // From 9 to 6 rows, r = 1 has luma borders 4 and 5; both halve to 2, so bottom is raised to 3
    // and chroma row 2 is used.
    const int64_t bottom = std::max(boxes.row(2 * r + 1) / 2, top + 1);
    for (int64_t c = 0; c < destination->width / 2; ++c) {
      // Two boxes span at least two luma columns, so the halved borders differ by at least one and
      // the box is not empty.
      const Box box = {boxes.column(2 * c) / 2, boxes.column(2 * c + 2) / 2, top, bottom};
      for (int byte = 0; byte < 2; ++byte)
        destination->plane[1][r * ChromaPitch(*destination) + 2 * c + byte] =
            Mean(source->plane[1] + byte, ChromaPitch(*source), 2, box, c < grouped);
    }
  }
  return kOk;
}

int32_t RSZ_DownscaleAreaPlane(const ImageDesc* source, const ImageDesc* destination) {
  if (const int32_t refused = Check(source, destination, 1); refused != kOk) return refused;
  const Boxes boxes(*source, *destination);
  if (!boxes) return kErrorNoMemory;
  ReduceLuma(*source, *destination, boxes);
  return kOk;
}

int32_t RSZ_DownscaleArea32(const ImageDesc* source, const ImageDesc* destination) {
  if (const int32_t refused = Check(source, destination, 1); refused != kOk) return refused;
  const Boxes boxes(*source, *destination);
  if (!boxes) return kErrorNoMemory;
  const int64_t grouped = Grouped(*source, *destination, 2);
  for (int64_t y = 0; y < destination->height; ++y)
    for (int64_t x = 0; x < destination->width; ++x) {
      uint8_t* pixel = destination->plane[0] + y * destination->pitch[0] + 4 * x;
      // The start is shifted by the byte and the step is 4, so each of the three channels is
      // averaged on its own.
      for (int byte = 0; byte < 3; ++byte)
        pixel[byte] = Mean(source->plane[0] + byte, source->pitch[0], 4,
                           {boxes.column(x), boxes.column(x + 1), boxes.row(y), boxes.row(y + 1)}, x < grouped);
      pixel[3] = 0;
    }
  return kOk;
}

int32_t RSZ_Decimate16SemiPlanar(const ImageDesc* source, const ImageDesc* destination, int32_t mode) {
  // Tested here, ahead of Check, since the sizes are read before Check runs.
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  const int64_t width = destination->width, height = destination->height;
  if (width <= 2 || height <= 2 || source->width != 16 * width || source->height != 16 * height ||
      (source->format != destination->format && source->format != BELVISTA_NV21) || mode != 1)
    return kErrorInvalidArgument;
  if (const int32_t refused = Check(source, destination, 2); refused != kOk) return refused;
  // The doubled pitch turns the four box rows into rows 4, 6, 8 and 10 of the block; with columns
  // 4 to 11 that makes 32 samples.
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x)  // 8 columns in every second of 8 rows
      destination->plane[0][y * destination->pitch[0] + x] =
          Mean(source->plane[0] + (16 * y + 4) * source->pitch[0], int64_t{2} * source->pitch[0], 1,
               {16 * x + 4, 16 * x + 12, 0, 4}, false);
  // A chroma block is 16 pairs wide and 16 rows high; pairs 2 to 5 of rows 2 and 4 are averaged, 8
  // samples for each byte. pitch[1] is used as given here, without the meaning that ChromaPitch
  // gives to 0.
  for (int64_t r = 0; r < height / 2; ++r)
    for (int64_t c = 0; c < width / 2; ++c)
      for (int byte = 0; byte < 2; ++byte)
        destination->plane[1][r * destination->pitch[1] + 2 * c + byte] =
            Mean(source->plane[1] + (16 * r + 2) * source->pitch[1] + byte, int64_t{2} * source->pitch[1], 2,
                 {16 * c + 2, 16 * c + 6, 0, 2}, false);
  return kOk;
}
