/*
 * Resizes 8-bit planes with four cubic taps across and four down, with weights scaled by 1024 in
 * each direction. A public routine tests its image pointers, lets Check judge the work area and
 * the sides, then runs ResizeLuma and, for pictures with chroma, ResizeChroma. ResizeLuma fills
 * the column table in the work area and ResizeChroma reads it from there, so luma has to come
 * first. Equal sizes take a copying path that uses neither the table nor the work area.
 */
#include "imgconv/extras/bicubic.h"

#include <algorithm>
#include <array>

#include "imgconv/formats.h"
#include "platform/result.h"
#include "platform/saturate.h"

namespace imgconv {
namespace {

// Cubic convolution with a = -0.5. Weights are cut toward zero after half is added, also the negative ones.
constexpr std::array<CubicWeights, 1025> RSZ_CubicWeights = [] {
  // Both ends are stored because Weigh looks up d and 1024 - d, so d = 0 needs entry 1024. Half
  // way, at d = 512, near is 576 and far is -63; the four taps then add up to 1026, not exactly
  // 1024.
  std::array<CubicWeights, 1025> table{};
  for (int d = 0; d <= 1024; ++d) {
    const double t = d / 1024.0, f = t + 1;
    table[d].near = static_cast<int32_t>(1024 * (1.5 * t * t * t - 2.5 * t * t + 1) + 0.5);
    table[d].far = static_cast<int32_t>(1024 * (-0.5 * f * f * f + 2.5 * f * f - 4 * f + 2) + 0.5);
  }
  return table;
}();

struct Place {
  int64_t index, fraction;  // the tap before the position, and the way to it in 1/1024
};

// The product is in single precision, so index is held to size and the fraction to 0 to 1024. For
// i = 3 and a scale of 1.5 the position is 4.5: index 4, fraction 512.
Place PlaceAt(int32_t i, float scale, int32_t size) {
  const float position = static_cast<float>(i) * scale;
  const int32_t index = std::min(static_cast<int32_t>(position), size);
  return {index, std::clamp(static_cast<int32_t>((position - static_cast<float>(index)) * 1024 + 0.5f), 0, 1024)};
}

// With t = d / 1024 the taps lie 1 + t, t, 1 - t and 2 - t away, so the right pair reads the table
// from the other end. The result is 1024 times the sample, unrounded; after two passes over bytes
// it stays below 2^29, which int32_t holds.
template <typename Sample>
int32_t Weigh(Sample before, Sample first, Sample second, Sample after, int64_t d) {
  const CubicWeights left = RSZ_CubicWeights[d], right = RSZ_CubicWeights[1024 - d];
  return before * left.far + first * left.near + second * right.near + after * right.far;
}

struct Plane {
  uint8_t* data;
  int64_t pitch;
};

struct Sizes {
  int32_t from_width, from_height, width, height;
  bool Same() const { return from_width == width && from_height == height; }
};

// Equal sizes pass before the work area is looked at, so a copy may come with a null one. The
// product is taken in 64 bits so that a large width cannot overflow it.
int32_t Check(const void* work, int32_t work_size, const Sizes& size) {
  if (size.Same()) return kOk;
  if (work == nullptr) return kErrorGeneral;
  return std::min({size.from_width, size.width, size.from_height, size.height}) <= 4 ||
                 work_size < int64_t{32} * size.width
             ? kErrorInvalidArgument
             : kOk;
}

// The work area holds four rows of horizontal results, then the column table.
Place* ColumnsIn(void* work, int32_t width) {
  // Four rows of int32_t take 16 bytes a column, so the table starts 16 * width bytes in. The work
  // area must be aligned for Place, which holds int64_t.
  return reinterpret_cast<Place*>(static_cast<int32_t*>(work) + int64_t{4} * width);
}

// Taps outside the row repeat its first or last sample. The sums keep the factor 1024 and may be
// negative, so a row is held as int32_t.
void RSZ_BicubicPass(const uint8_t* row, int32_t size, const Place* columns, int32_t width, int32_t* out) {
  for (int32_t x = 0; x < width; ++x) {
    const auto tap = [row, size](int64_t i) { return int32_t{row[std::clamp<int64_t>(i, 0, size - 1)]}; };
    const int64_t i = columns[x].index;
    out[x] = Weigh(tap(i - 1), tap(i), tap(i + 1), tap(i + 2), columns[x].fraction);
  }
}

void ResizeLuma(void* work, const Plane& from, const Plane& to, const Sizes& size) {
  if (size.Same()) return CopyPlane(from.data, from.pitch, to.data, to.pitch, {size.width, size.height});
  auto* ring = static_cast<int32_t*>(work);
  Place* columns = ColumnsIn(work, size.width);
  const float across = static_cast<float>(size.from_width) / static_cast<float>(size.width);
  const float down = static_cast<float>(size.from_height) / static_cast<float>(size.height);
  for (int32_t x = 0; x < size.width; ++x) columns[x] = PlaceAt(x, across, size.from_width);
  // -1 matches no row, so the first use of a slot fills it. Four neighbouring rows differ in their
  // remainder by 4 and cannot push one another out within one output row.
  int64_t held[4] = {-1, -1, -1, -1};  // row r stands in slot r % 4
  for (int32_t y = 0; y < size.height; ++y) {
    const Place place = PlaceAt(y, down, size.from_height);
    const int32_t* rows[4];
    for (int k = 0; k < 4; ++k) {
      const int64_t row = std::clamp<int64_t>(place.index - 1 + k, 0, size.from_height - 1);
      int32_t* slot = ring + row % 4 * size.width;
      // Rows still held from the output row before are reused: from 10 to 20 rows, output rows 0
      // and 1 need the same source rows.
      if (held[row % 4] != row)
        RSZ_BicubicPass(from.data + row * from.pitch, size.from_width, columns, size.width, slot);
      held[row % 4] = row;
      rows[k] = slot;
    }
    for (int32_t x = 0; x < size.width; ++x) {
      // Both passes scale by 1024, so half of 2^20 is added once and 20 bits are dropped. The
      // outer weights can be negative, so the sum may leave 0 to 255 before Byte.
      const int32_t sum = Weigh(rows[0][x], rows[1][x], rows[2][x], rows[3][x], place.fraction) + (1 << 19);
      to.data[y * to.pitch + x] = Byte(sum >> 20);
    }
  }
}

// `bytes` a sample: 2 for pairs. Follows the luma's column table.
void ResizeChroma(void* work, const Plane& from, const Plane& to, const Sizes& size, int32_t bytes) {
  const int32_t rows = size.height / 2, from_rows = size.from_height / 2, samples = size.width / 2;
  if (size.Same()) return CopyPlane(from.data, from.pitch, to.data, to.pitch, {int64_t{bytes} * samples, rows});
  // Valid only after ResizeLuma has run with the same work area and sizes, as the table is written
  // there.
  const Place* columns = ColumnsIn(work, size.width);
  const float down = static_cast<float>(from_rows) / static_cast<float>(rows);
  for (int32_t j = 0; j < rows; ++j) {
    const int32_t row = std::min(static_cast<int32_t>(down * static_cast<float>(j)), from_rows - 1);
    for (int32_t k = 0; k < samples; ++k) {
      // The left luma tap, halved, names the chroma sample. From 12 to 8 columns, k = 3 looks at
      // column 6, whose index is 9, and takes sample 4. The limit matters for odd widths: index 4
      // of 5 halves to 2, but only samples 0 and 1 exist.
      const int64_t column = std::min<int64_t>(columns[2 * k].index / 2, size.from_width / 2 - 1);
      std::copy_n(from.data + row * from.pitch + column * bytes, bytes, to.data + j * to.pitch + int64_t{k} * bytes);
    }
  }
}

Plane Source(const uint8_t* data, int32_t pitch) { return {const_cast<uint8_t*>(data), pitch}; }

}  // namespace

CubicWeights CubicWeightsAt(int32_t d) { return RSZ_CubicWeights[d]; }

}  // namespace imgconv

using imgconv::ResizeChroma;
using imgconv::ResizeLuma;
using imgconv::Sizes;
using imgconv::Source;

// The destination must not overlap the source, since source rows are still read after output rows
// have been written.
int32_t RSZ_ResizePlaneBicubic(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                               int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                               int32_t height, int32_t pitch) {
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  const Sizes size = {source_width, source_height, width, height};
  if (const int32_t refused = imgconv::Check(work, work_size, size); refused != kOk) return refused;
  ResizeLuma(work, Source(source, source_pitch), {destination, pitch}, size);
  return kOk;
}

int32_t RSZ_ResizeSemiPlanarBicubic(void* work, int32_t work_size, const uint8_t* source_y, int32_t source_y_pitch,
                                    const uint8_t* source_c, int32_t source_c_pitch, int32_t source_width,
                                    int32_t source_height, uint8_t* y, int32_t y_pitch, uint8_t* c, int32_t c_pitch,
                                    int32_t width, int32_t height) {
  if (source_y == nullptr || source_c == nullptr || y == nullptr || c == nullptr) return kErrorGeneral;
  const Sizes size = {source_width, source_height, width, height};
  if (const int32_t refused = imgconv::Check(work, work_size, size); refused != kOk) return refused;
  ResizeLuma(work, Source(source_y, source_y_pitch), {y, y_pitch}, size);
  // A pair moves as one unit of two bytes, so its order is kept whichever component comes first.
  ResizeChroma(work, Source(source_c, source_c_pitch), {c, c_pitch}, size, 2);
  return kOk;
}

int32_t RSZ_ResizePlanarBicubic(void* work, int32_t work_size, const uint8_t* source_y, int32_t source_y_pitch,
                                const uint8_t* source_u, int32_t source_u_pitch, const uint8_t* source_v,
                                int32_t source_v_pitch, int32_t source_width, int32_t source_height, uint8_t* y,
                                int32_t y_pitch, uint8_t* u, int32_t u_pitch, uint8_t* v, int32_t v_pitch,
                                int32_t width, int32_t height) {
  if (source_y == nullptr || source_u == nullptr || source_v == nullptr || y == nullptr || u == nullptr || v == nullptr)
    return kErrorGeneral;
  const Sizes size = {source_width, source_height, width, height};
  if (const int32_t refused = imgconv::Check(work, work_size, size); refused != kOk) return refused;
  ResizeLuma(work, Source(source_y, source_y_pitch), {y, y_pitch}, size);
  ResizeChroma(work, Source(source_u, source_u_pitch), {u, u_pitch}, size, 1);
  ResizeChroma(work, Source(source_v, source_v_pitch), {v, v_pitch}, size, 1);
  return kOk;
}
