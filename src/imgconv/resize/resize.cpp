#include "imgconv/resize/resize.h"

#include <algorithm>

#include "imgconv/resize/row_maker.h"
#include "platform/memory.h"
#include "platform/result.h"

namespace imgconv {
namespace {

// Reductions by a whole even number in both directions (most masks): the bilinear result is the mean of the four pixels
// in the middle of each block.
bool ReduceWhole(const Plane& source, const Plane& destination, int32_t first_row, int32_t end_row) {
  const int32_t across = source.width / destination.width, down = source.height / destination.height;
  if (across < 2 || down < 2 || across % 2 != 0 || down % 2 != 0 || source.width != across * destination.width ||
      source.height != down * destination.height)
    return false;
  for (int32_t y = first_row; y < end_row; ++y) {
    const uint8_t* upper = source.row(int64_t{y} * down + down / 2 - 1) + across / 2 - 1;
    MeanOfPairs(upper, upper + source.pitch, destination.row(y), destination.width, across);
  }
  return true;
}

template <typename Method>
int32_t ResizeRows(void* work, int32_t work_size, const Plane& source, const Plane& destination, int32_t first_row,
                   int32_t end_row) {
  if (work == nullptr || source.data == nullptr || destination.data == nullptr) return kErrorGeneral;
  if (destination.width < 0 || work_size < int64_t{10} * destination.width) return kErrorInvalidArgument;
  if (destination.width == 0 || destination.height <= 0 || first_row >= end_row) return kOk;
  if (source.width < 1 || source.width > kWidestSource || source.height < 1) return kErrorInvalidArgument;
  if (Method::kMeans && ReduceWhole(source, destination, first_row, end_row)) return kOk;
  RowMaker<Method> maker(work, source, destination, Rounding::kOnce);
  for (int32_t y = first_row; y < end_row; ++y) maker.Make(y);
  return kOk;
}

// A chroma row: pair k comes from the pair that covers the first tap of luma column 2k. An odd source's last column has
// no pair of its own.
void PickPairs(const uint8_t* source, int32_t source_width, uint8_t* destination, int32_t pairs, const uint16_t* left) {
  const int32_t last = source_width / 2 * 2 - 2;
  for (int32_t k = 0; k < pairs; ++k) {
    const uint8_t* pair = source + std::min(left[2 * k] & ~1, last);
    destination[2 * k] = pair[0];
    destination[2 * k + 1] = pair[1];
  }
}

int64_t ChromaPitch(const ImageDesc& picture) { return picture.pitch[1] != 0 ? picture.pitch[1] : picture.pitch[0]; }

constexpr int32_t kEvenWidths = 18;  // the work area's factor of the resizer that wants an even width

template <typename Method>
int32_t ResizeSemiPlanarRows(void* work, int32_t work_size, int32_t work_factor, const ImageDesc* source,
                             const ImageDesc* destination, int32_t first_row, int32_t end_row) {
  if (work == nullptr || source->plane[0] == nullptr || source->plane[1] == nullptr ||
      destination->plane[0] == nullptr || destination->plane[1] == nullptr)
    return kErrorGeneral;
  if (work_factor == kEvenWidths && destination->width % 2 != 0) return kErrorInvalidArgument;
  if (destination->width < 0 || work_size < int64_t{work_factor} * destination->width) return kErrorInvalidArgument;
  if (destination->width == 0 || first_row >= end_row) return kOk;
  if (source->width < 2 || source->width > kWidestSource || source->height < 2) return kErrorInvalidArgument;
  RowMaker<Method> maker(work, PlaneOf(*source), PlaneOf(*destination), Rounding::kTwice);
  for (int32_t y = first_row; y < end_row; y += 2) {
    const int32_t chroma = std::min(maker.Make(y) / 2, source->height / 2 - 1);
    const int64_t row = y / 2;
    if (row < destination->height / 2)
      PickPairs(source->plane[1] + chroma * ChromaPitch(*source), source->width,
                destination->plane[1] + row * ChromaPitch(*destination), destination->width / 2, maker.columns().left);
    if (y + 1 < end_row) maker.Make(y + 1);
  }
  return kOk;
}

}  // namespace
}  // namespace imgconv

using imgconv::Bilinear;
using imgconv::Nearest;
using imgconv::PlaneOf;

int32_t RSZ_ResizePlaneBilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                int32_t source_height, int32_t source_pitch, uint8_t* destination,
                                int32_t destination_width, int32_t destination_height, int32_t destination_pitch) {
  return imgconv::ResizeRows<Bilinear>(
      work, work_size, {const_cast<uint8_t*>(source), source_width, source_height, source_pitch},
      {destination, destination_width, destination_height, destination_pitch}, 0, destination_height);
}

int32_t RSZ_ResizePlaneNearest(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                               int32_t source_height, int32_t source_pitch, uint8_t* destination,
                               int32_t destination_width, int32_t destination_height, int32_t destination_pitch) {
  return imgconv::ResizeRows<Nearest>(
      work, work_size, {const_cast<uint8_t*>(source), source_width, source_height, source_pitch},
      {destination, destination_width, destination_height, destination_pitch}, 0, destination_height);
}

int32_t RSZ_ResizeSemiPlanar(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination) {
  return imgconv::ResizeSemiPlanarRows<Bilinear>(work, work_size, imgconv::kEvenWidths, source, destination, 0,
                                                 destination->height);
}

int32_t RSZ_ResizeSemiPlanarAlt(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination) {
  return RSZ_ResizeSemiPlanar(work, work_size, source, destination);
}

int32_t RSZ_ResizeGreyRowsNearest(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination,
                                  int32_t first_row, int32_t end_row) {
  return imgconv::ResizeRows<Nearest>(work, work_size, PlaneOf(*source), PlaneOf(*destination), first_row, end_row);
}

int32_t RSZ_ResizeGreyRowsBilinear(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination,
                                   int32_t first_row, int32_t end_row) {
  return imgconv::ResizeRows<Bilinear>(work, work_size, PlaneOf(*source), PlaneOf(*destination), first_row, end_row);
}

int32_t RSZ_ResizeSemiPlanarRowsNearest(void* work, int32_t work_size, const ImageDesc* source,
                                        const ImageDesc* destination, int32_t first_row, int32_t end_row) {
  return imgconv::ResizeSemiPlanarRows<Nearest>(work, work_size, 12, source, destination, first_row, end_row);
}

int32_t RSZ_ResizeSemiPlanarRowsBilinear(void* work, int32_t work_size, const ImageDesc* source,
                                         const ImageDesc* destination, int32_t first_row, int32_t end_row) {
  return imgconv::ResizeSemiPlanarRows<Bilinear>(work, work_size, 12, source, destination, first_row, end_row);
}

int32_t RSZ_ResizeImageByFormat(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination,
                                int32_t mode, int32_t first_row, int32_t end_row) {
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  const int32_t width = destination->width, height = destination->height;
  if (width <= 2 || height <= 2 || source->height <= 2 || width > INT32_MAX / 12) return kErrorInvalidArgument;
  MemBlock<uint8_t> own;
  if (work == nullptr) {
    own = MemBlock<uint8_t>(nullptr, int64_t{12} * width);
    if (!own) return kErrorGeneral;
    work = own.get();
    work_size = 12 * width;
  }
  if (work_size < 12 * width || first_row < 0 || end_row < 0 || first_row > height || end_row > height ||
      source->format != destination->format)
    return kErrorInvalidArgument;
  const bool nearest = mode == 2;
  switch (source->format) {
    case BELVISTA_GREY:
      return (nearest ? RSZ_ResizeGreyRowsNearest : RSZ_ResizeGreyRowsBilinear)(work, work_size, source, destination,
                                                                                first_row, end_row);
    case BELVISTA_NV21:
      return (nearest ? RSZ_ResizeSemiPlanarRowsNearest : RSZ_ResizeSemiPlanarRowsBilinear)(
          work, work_size, source, destination, first_row, end_row);
    default:
      return kErrorInvalidArgument;
  }
}
