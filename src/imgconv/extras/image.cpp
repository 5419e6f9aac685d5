/*
 * Holds independent routines on 8-bit planes: splitting pairs, halving, summed-area tables, a
 * three-frame difference and a bytewise OR. They test their pointers first and then run plain
 * loops, with nothing kept between calls. The integral routines differ in entry type and in how
 * they treat pitches; Integrate does the work for them, once for values and once for squares.
 */
#include "imgconv/extras/image.h"

#include <algorithm>
#include <cstdlib>

#include "platform/result.h"

namespace {

template <typename Entry>
void Integrate(const uint8_t* source, int64_t width, int64_t height, int64_t pitch, Entry* table, int64_t table_pitch,
               bool squared) {
  // Lets the integral routines ask for both tables and have a missing one passed over.
  if (table == nullptr) return;
  // The extra row and column of zeros let a box be summed from four corners without a special case
  // at the edges. Source rows 1 2 and 3 4 give the table rows 0 0 0, 0 1 3 and 0 4 10.
  std::fill_n(table, width + 1, Entry{0});
  for (int64_t y = 0; y < height; ++y) {
    const Entry* above = table + y * table_pitch;
    Entry* row = table + (y + 1) * table_pitch;
    Entry sum = row[0] = 0;
    for (int64_t x = 0; x < width; ++x) {
      const int value = source[y * pitch + x];
      // Entries may wrap: a box sum taken from four corners is still right if the box's true sum
      // fits the entry type.
      sum = static_cast<Entry>(sum + static_cast<Entry>(squared ? value * value : value));
      row[x + 1] = static_cast<Entry>(sum + above[x + 1]);
    }
  }
}

bool HasPlanes(const IMG_ChannelSet* set) {
  return set != nullptr && std::all_of(set->channel, set->channel + 3, [](const ImageDesc* channel) {
           return channel != nullptr && channel->plane[0] != nullptr;
         });
}

}  // namespace

int32_t IMG_DeinterleavePairs(const uint8_t* source, int64_t width, int64_t height, uint8_t* first, uint8_t* second) {
  if (source == nullptr || first == nullptr || second == nullptr) return kErrorGeneral;
  // For a width of 5, source rows are 12 bytes apart and output rows 8. The loop then runs to 6
  // pixels, which still lie inside both.
  const int64_t from = (2 * width + 3) / 4 * 4, to = (width + 3) / 4 * 4;
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < (width + 1) / 2 * 2; ++x) {
      first[y * to + x] = source[y * from + 2 * x];
      second[y * to + x] = source[y * from + 2 * x + 1];
    }
  return kOk;
}

int32_t IMG_Halve2x2(const uint8_t* source, int64_t width, int64_t height, uint8_t* destination) {
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  if (width < 4 || height < 4) return kErrorInvalidArgument;
  // An odd last row or column is left out. The values 10, 11, 12 and 14 add up to 47 and give 11.
  for (int64_t y = 0; y < height / 2; ++y) {
    const uint8_t *upper = source + 2 * y * width, *lower = upper + width;
    for (int64_t x = 0; x < width / 2; ++x)
      destination[y * (width / 2) + x] =
          static_cast<uint8_t>((upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1]) >> 2);
  }
  return kOk;
}

int32_t IMG_IntegralU32(const uint8_t* source, uint32_t width, uint32_t height, uint32_t source_pitch, uint32_t* sum,
                        uint32_t sum_pitch, uint32_t* squares) {
  if (source == nullptr || (sum == nullptr && squares == nullptr)) return kErrorGeneral;
  const bool alone = squares == nullptr;
  Integrate(source, width, height, alone ? source_pitch : width, sum, alone ? sum_pitch : int64_t{width} + 1, false);
  Integrate(source, width, height, width, squares, int64_t{width} + 1, true);
  return kOk;
}

// The two table pitches count entries, not bytes, as they are added to typed pointers.
int32_t IMG_IntegralU16(const uint8_t* source, uint32_t width, uint32_t height, uint32_t source_pitch, uint16_t* sum,
                        uint32_t sum_pitch, uint32_t* squares, uint32_t squares_pitch) {
  if (source == nullptr || (sum == nullptr && squares == nullptr)) return kErrorGeneral;
  Integrate(source, width, height, source_pitch, sum, sum_pitch, false);
  Integrate(source, width, height, source_pitch, squares, squares_pitch, true);
  return kOk;
}

int32_t IMG_IntegralU64(const uint8_t* source, int64_t width, int64_t height, uint64_t* sum, uint64_t* squares) {
  if (source == nullptr || (sum == nullptr && squares == nullptr)) return kErrorGeneral;
  Integrate(source, width, height, width, sum, width + 1, false);
  Integrate(source, width, height, width, squares, width + 1, true);
  return kOk;
}

int32_t IMG_ThreeFrameDiff(IMG_ChannelSet* a, IMG_ChannelSet* b, IMG_ChannelSet* c, ImageDesc* destination) {
  if (!HasPlanes(a) || !HasPlanes(b) || !HasPlanes(c) || destination == nullptr || destination->plane[0] == nullptr)
    return kErrorGeneral;
  // One offset serves all ten planes, so each must have at least this size and the same pitch.
  const ImageDesc& size = *b->channel[0];
  for (int64_t y = 0; y < size.height; ++y)
    for (int64_t x = 0; x < size.width; ++x) {
      const int64_t at = y * size.pitch[0] + x;
      int most = 0;
      for (int k = 0; k < 3; ++k) {
        uint8_t& mark = a->channel[k]->plane[0][at];
        const int other = b->channel[k]->plane[0][at], own = c->channel[k]->plane[0][at];
        // `own` is the pixel of c. For a = 10, b = 90 and c = 100 the differences are 90 and 10,
        // and 10 is kept, so being close to either frame holds the mark low. The old value of a is
        // read before it is replaced.
        mark = static_cast<uint8_t>(std::min(std::abs(mark - own), std::abs(other - own)));
        most = std::max<int>(most, mark);
      }
      destination->plane[0][at] = static_cast<uint8_t>(most);
    }
  return kOk;
}

int32_t IMG_OrPlanes(const uint8_t* a, const uint8_t* b, uint8_t* destination, int32_t width, uint32_t height,
                     int32_t a_pitch, int32_t b_pitch, int32_t destination_pitch) {
  if (a == nullptr || b == nullptr || destination == nullptr) return kErrorGeneral;
  // Each output byte depends only on the two at its own place, so the destination may be one of
  // the sources if their pitches agree.
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x)
      destination[y * destination_pitch + x] = a[y * a_pitch + x] | b[y * b_pitch + x];
  return kOk;
}
