/*
 * Resizes YUV pictures between pixel layouts, and also pixels of 24 and 32 bits. A picture is
 * described as components, each with a start, a pitch and a step, so the same loops serve packed,
 * semi-planar and planar data. Many YUV routines test their arguments, build two Frames and call
 * ResizeFrame, which blends luma from two taps each way and takes chroma from a single sample.
 * Several routines demand a work area without using it, because these loops need none. The
 * decimating and packing routines at the end pick samples without blending.
 */
#include "imgconv/extras/layouts.h"

#include <algorithm>

#include "imgconv/colour.h"
#include "imgconv/resize/resize.h"
#include "imgconv/resize/row_maker.h"
#include "platform/result.h"

namespace imgconv {
namespace {

// One component: samples that stand `step` bytes apart.
struct Component {
  uint8_t* data;
  int64_t pitch;
  int32_t step, width, height;
  uint8_t* at(int64_t x, int64_t y) const { return data + y * pitch + x * step; }
};

// Chroma is half as wide as luma, and `down` times less high.
struct Frame {
  // `down` is 1 when chroma has a row for each luma row, and 2 when one chroma row serves two.
  Component y, u, v;
  int32_t down;
};

// An odd width loses its last column of chroma by the division, and so does an odd height its last
// row when `down` is 2. The const is cast away so that sources and destinations share one type;
// ResizeFrame writes only through `to`.
Component Chroma(const uint8_t* data, int64_t pitch, int32_t step, int32_t width, int32_t height, int32_t down) {
  return {const_cast<uint8_t*>(data), pitch, step, width / 2, height / down};
}

// Four bytes hold two pixels as Y U Y V: luma every 2 bytes from 0, and the chroma samples every 4
// bytes from 1 and 3.
Frame Packed422(const uint8_t* data, int32_t width, int32_t height, int64_t pitch) {
  return {{const_cast<uint8_t*>(data), pitch, 2, width, height},
          Chroma(data + 1, pitch, 4, width, height, 1),
          Chroma(data + 3, pitch, 4, width, height, 1),
          1};
}

// `v_first` says which byte of a chroma pair is v; giving the two frames different values is all
// it takes to swap the order. A pitch of 0 for the second plane stands for that of the first.
Frame SemiPlanar(const ImageDesc& picture, bool v_first, int32_t down) {
  const int64_t pitch = picture.pitch[1] != 0 ? picture.pitch[1] : picture.pitch[0];
  const int32_t w = picture.width, h = picture.height;
  return {{picture.plane[0], picture.pitch[0], 1, w, h},
          Chroma(picture.plane[1] + (v_first ? 1 : 0), pitch, 2, w, h, down),
          Chroma(picture.plane[1] + (v_first ? 0 : 1), pitch, 2, w, h, down),
          down};
}

// Position `index` of `size` samples made from `source`, in 1 / 2^bits; the first tap's weight runs from 1 to 256.
template <int bits>
Taps FixedTaps(int64_t index, int32_t source, int32_t size) {
  // The step is cut, not rounded, so the last position stays inside the source and only the second
  // tap needs a limit. From 3 to 2 samples with 16 bits, the step is 98304; index 1 lies at 1.5,
  // with taps 1 and 2 and a weight of 128. Fewer bits can move a position: from 1000 to 300, index
  // 298 has its first tap at 993 with 16 bits but at 992 with 8.
  const int64_t position = index * ((int64_t{source} << bits) / size), first = position >> bits;
  return {static_cast<int32_t>(first), static_cast<int32_t>(std::min<int64_t>(first + 1, source - 1)),
          static_cast<int32_t>((((first + 1) << bits) - position) >> (bits - 8))};
}

template <int bits>
void ResizeComponent(const Component& from, const Component& to) {
  for (int32_t y = 0; y < to.height; ++y) {
    const Taps row = FixedTaps<bits>(y, from.height, to.height);
    for (int32_t x = 0; x < to.width; ++x) {
      const Taps column = FixedTaps<bits>(x, from.width, to.width);
      const auto across = [&](int32_t r) {
        // Gives 256 times the blend: 10 and 20 with a weight of 64 make 5120 - 640 = 4480, or 17.5
        // * 256. The blend of the two rows brings the scale to 65536, so the shift by 16 drops the
        // fraction without rounding.
        const int left = *from.at(column.first, r), right = *from.at(column.second, r);
        return right * 256 + column.weight * (left - right);
      };
      *to.at(x, y) =
          static_cast<uint8_t>((row.weight * across(row.first) + (256 - row.weight) * across(row.second)) >> 16);
    }
  }
}

// The sample that covers the left and upper tap of the pixel pair's first luma sample.
template <int bits>
void ResizeChroma(const Frame& from, const Frame& to, const Component& source, const Component& destination) {
  for (int32_t j = 0; j < destination.height; ++j) {
    // The chroma row is derived from the luma position, so `down` may differ between the frames.
    // With equal heights, from.down 2 and to.down 1, j = 3 takes chroma row 1, and a source row
    // serves two output rows.
    const int32_t row = FixedTaps<bits>(int64_t{j} * to.down, from.y.height, to.y.height).first / from.down;
    for (int32_t k = 0; k < destination.width; ++k) {
      // An odd source width can name a sample past the end: luma column 4 of 5 halves to 2, but
      // only samples 0 and 1 exist, hence the limit below.
      const int32_t column = FixedTaps<bits>(int64_t{k} * 2, from.y.width, to.y.width).first / 2;
      *destination.at(k, j) = *source.at(std::min(column, source.width - 1), std::min(row, source.height - 1));
    }
  }
}

// `factor` is the number of bytes asked for each destination column. A width of 0 passes here.
int32_t CheckWork(const void* work, int32_t work_size, int64_t factor, int32_t width) {
  if (work == nullptr) return kErrorGeneral;
  return width < 0 || work_size < factor * width ? kErrorInvalidArgument : kOk;
}

template <int bits = 16>
int32_t ResizeFrame(const Frame& from, const Frame& to) {
  if (from.y.width < 2 || from.y.height < from.down) return kErrorInvalidArgument;  // no chroma to take
  // An empty destination counts as success, but only after the source has been accepted.
  if (to.y.width < 1 || to.y.height < 1) return kOk;
  ResizeComponent<bits>(from.y, to.y);
  ResizeChroma<bits>(from, to, from.u, to.u);
  ResizeChroma<bits>(from, to, from.v, to.v);
  return kOk;
}

// Each byte of a pixel is a component.
int32_t ResizePixels(const uint8_t* source, int32_t source_width, int32_t source_height, int64_t source_pitch,
                     uint8_t* destination, int32_t width, int32_t height, int64_t pitch, int32_t bytes, int32_t used) {
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  if (source_width < 1 || source_height < 1) return kErrorInvalidArgument;
  for (int32_t c = 0; c < used && width > 0; ++c)
    ResizeComponent<16>({const_cast<uint8_t*>(source) + c, source_pitch, bytes, source_width, source_height},
                        {destination + c, pitch, bytes, width, height});
  return kOk;
}

// The sum is taken in 64 bits, so a large first and count cannot wrap round and pass.
bool Inside(int32_t first, int32_t count, int32_t size) {
  return first >= 0 && count >= 1 && int64_t{first} + count <= size;
}

// Chroma of the two conversions to planes: positions in steps that are rounded, on the halved sizes.
int32_t ToPlanes(void* work, int32_t work_size, int32_t factor, const Component& luma, const Component& chroma,
                 const Component& luma_out, const Component& first_out, const Component& second_out) {
  if (const int32_t refused = CheckWork(work, work_size, factor, luma_out.width); refused != kOk) return refused;
  if (luma.data == nullptr || chroma.data == nullptr || luma_out.data == nullptr || first_out.data == nullptr ||
      second_out.data == nullptr)
    return kErrorGeneral;
  // Sides of 3 or more also make each halved chroma size at least 1, so `from - 1` below is not
  // negative.
  if (std::min({luma.width, luma.height, luma_out.width, luma_out.height}) < 3) return kErrorInvalidArgument;
  RSZ_ResizePlaneBilinear(work, work_size, luma.data, luma.width, luma.height, static_cast<int32_t>(luma.pitch),
                          luma_out.data, luma_out.width, luma_out.height, static_cast<int32_t>(luma_out.pitch));
  // The rounded step can exceed the true ratio, so the result is limited to the last sample. From
  // 4 to 6 the step is 43691 and index 3 gives 131073 >> 16 = 2, where a cut step of 43690 would
  // give 1.
  const auto nearest = [](int64_t index, int64_t from, int64_t to) {
    return std::min((index * ((from * 65536 + to / 2) / to)) >> 16, from - 1);
  };
  for (int32_t j = 0; j < first_out.height; ++j)
    for (int32_t k = 0; k < first_out.width; ++k) {
      const uint8_t* pair =
          chroma.at(nearest(k, chroma.width, first_out.width), nearest(j, chroma.height, first_out.height));
      *first_out.at(k, j) = pair[0];
      *second_out.at(k, j) = pair[1];
    }
  return kOk;
}

}  // namespace
}  // namespace imgconv

using imgconv::CheckWork;
using imgconv::Component;
using imgconv::Frame;
using imgconv::Packed422;
using imgconv::ResizeFrame;
using imgconv::ResizePixels;
using imgconv::SemiPlanar;

int32_t RSZ_ResizeSemiPlanarNearest(void* work, int32_t work_size, const ImageDesc* source,
                                    const ImageDesc* destination) {
  // The row range covers the whole destination. Its height is read here, so destination must not
  // be null.
  return RSZ_ResizeSemiPlanarRowsNearest(work, work_size, source, destination, 0, destination->height);
}

int32_t RSZ_ResizePlanar420(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination) {
  if (const int32_t refused = CheckWork(work, work_size, 12, destination->width); refused != kOk) return refused;
  for (const ImageDesc* picture : {source, destination})
    for (int p = 0; p < 3; ++p)
      if (picture->plane[p] == nullptr) return kErrorGeneral;
  if (source->width < 2 || source->width > imgconv::kWidestSource || source->height < 2) return kErrorInvalidArgument;
  if (destination->width < 1) return kOk;
  imgconv::RowMaker<imgconv::Bilinear> maker(work, imgconv::PlaneOf(*source), imgconv::PlaneOf(*destination),
                                             imgconv::Rounding::kTwice);
  // A chroma pitch of 0 stands for half the luma pitch.
  const auto pitch = [](const ImageDesc& picture, int p) {
    return int64_t{picture.pitch[p] != 0 ? picture.pitch[p] : picture.pitch[0] / 2};
  };
  for (int32_t y = 0; y < destination->height; ++y) {
    // Make runs for every row, also for those that write no chroma, since nothing else here fills
    // the luma plane. Its result, halved and limited for odd heights, is the source row for
    // chroma.
    const int32_t row = std::min(maker.Make(y) / 2, source->height / 2 - 1);
    // Chroma is written on even rows, and an odd last row has none: with 5 rows, y = 0 and 2 write
    // chroma rows 0 and 1, and y = 4 is passed over.
    if (y % 2 != 0 || y + 1 == destination->height) continue;
    for (int p = 1; p < 3; ++p)
      for (int32_t k = 0; k < destination->width / 2; ++k)
        destination->plane[p][y / 2 * pitch(*destination, p) + k] =
            source
                ->plane[p][row * pitch(*source, p) + std::min(maker.columns().left[2 * k] / 2, source->width / 2 - 1)];
  }
  return kOk;
}

int32_t RSZ_ResizeSemiPlanarToPlanarUV(void* work, int32_t work_size, const uint8_t* luma, int32_t luma_pitch,
                                       const uint8_t* chroma, int32_t chroma_pitch, int32_t source_width,
                                       int32_t source_height, uint8_t* luma_out, int32_t luma_out_pitch,
                                       uint8_t* first_chroma, int32_t first_pitch, uint8_t* second_chroma,
                                       int32_t second_pitch, int32_t width, int32_t height) {
  // The first byte of each chroma pair goes to first_chroma and the second to second_chroma.
  // Chroma sizes are half the luma sizes, rounded down.
  return imgconv::ToPlanes(
      work, work_size, 10, {const_cast<uint8_t*>(luma), luma_pitch, 1, source_width, source_height},
      {const_cast<uint8_t*>(chroma), chroma_pitch, 2, source_width / 2, source_height / 2},
      {luma_out, luma_out_pitch, 1, width, height}, {first_chroma, first_pitch, 1, width / 2, height / 2},
      {second_chroma, second_pitch, 1, width / 2, height / 2});
}

int32_t RSZ_ResizeSemiPlanarToPlanarVU(void* work, int32_t work_size, const uint8_t* luma, int32_t luma_pitch,
                                       const uint8_t* chroma, int32_t chroma_pitch, int32_t source_width,
                                       int32_t source_height, uint8_t* luma_out, int32_t luma_out_pitch,
                                       uint8_t* first_chroma, int32_t first_pitch, uint8_t* second_chroma,
                                       int32_t second_pitch, int32_t width, int32_t height) {
  if (const int32_t refused = CheckWork(work, work_size, 11, width); refused != kOk) return refused;
  // The two output planes trade places, so first_chroma receives the second byte of each pair.
  return RSZ_ResizeSemiPlanarToPlanarUV(work, work_size, luma, luma_pitch, chroma, chroma_pitch, source_width,
                                        source_height, luma_out, luma_out_pitch, second_chroma, second_pitch,
                                        first_chroma, first_pitch, width, height);
}

int32_t RSZ_ResizeSemiPlanarQ8(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                               int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                               int32_t height, int32_t pitch) {
  if (const int32_t refused = CheckWork(work, work_size, 9, width); refused != kOk) return refused;
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  const auto frame = [](const uint8_t* data, int32_t w, int32_t h, int32_t row) {
    auto* luma = const_cast<uint8_t*>(data);
    // One buffer holds both planes: chroma starts right after `h` rows of luma and has the same
    // pitch. With 480 rows of 640 bytes that is byte 307200. Both frames use the same order, so
    // the bytes of a pair are not swapped.
    return SemiPlanar({0, w, h, 0, {luma, luma + int64_t{row} * h}, {row, row}}, false, 2);
  };
  return ResizeFrame<8>(frame(source, source_width, source_height, source_pitch),
                        frame(destination, width, height, pitch));
}

int32_t RSZ_ResizeSemiPlanarToPacked422(const ImageDesc* source, const ImageDesc* destination, void* work,
                                        int32_t work_size) {
  if (const int32_t refused = CheckWork(work, work_size, 9, destination->width); refused != kOk) return refused;
  if (source->plane[0] == nullptr || source->plane[1] == nullptr || destination->plane[0] == nullptr)
    return kErrorGeneral;
  if (source->width % 2 != 0 || source->height % 2 != 0) return kErrorInvalidArgument;
  // Source pairs hold v before u, while the output is Y U Y V. At an unchanged height, a chroma
  // row of the source serves two output rows.
  return ResizeFrame(SemiPlanar(*source, true, 2),
                     Packed422(destination->plane[0], destination->width, destination->height, destination->pitch[0]));
}

int32_t RSZ_ResizeSemiPlanarTo422(void* work, int32_t work_size, const ImageDesc* source,
                                  const ImageDesc* destination) {
  if (const int32_t refused = CheckWork(work, work_size, 9, destination->width); refused != kOk) return refused;
  if (source->plane[0] == nullptr || source->plane[1] == nullptr || destination->plane[0] == nullptr ||
      destination->plane[1] == nullptr)
    return kErrorGeneral;
  // The source has v first and the destination u first, so each pair is swapped. The destination
  // gets a chroma row for each luma row and needs room for them.
  return ResizeFrame(SemiPlanar(*source, true, 2), SemiPlanar(*destination, false, 1));
}

int32_t RSZ_ResizePacked422ToSemiPlanar(void* work, int32_t work_size, const ImageDesc* source,
                                        const ImageDesc* destination) {
  if (const int32_t refused = CheckWork(work, work_size, 10, destination->width); refused != kOk) return refused;
  if (source->plane[0] == nullptr || destination->plane[0] == nullptr || destination->plane[1] == nullptr)
    return kErrorGeneral;
  if (source->format != BELVISTA_YUYV || destination->format != 0x803) return kErrorInvalidArgument;
  return ResizeFrame(Packed422(source->plane[0], source->width, source->height, source->pitch[0]),
                     SemiPlanar(*destination, false, 1));
}

static int32_t Packed422ToPlanes(void* work, int32_t work_size, const Frame& from, const Component& y,
                                 const Component& u, const Component& v, int32_t down) {
  if (const int32_t refused = CheckWork(work, work_size, 9, y.width); refused != kOk) return refused;
  // from.y.data is the source pointer itself, so this test covers the chroma components too, which
  // are offsets from it.
  if (from.y.data == nullptr || y.data == nullptr || u.data == nullptr || v.data == nullptr) return kErrorGeneral;
  return ResizeFrame(from, {y, u, v, down});
}

int32_t RSZ_ResizePacked422ToPlanar422(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                       int32_t source_height, int32_t source_pitch, uint8_t* y, uint8_t* u, uint8_t* v,
                                       int32_t width, int32_t height, int32_t y_pitch, int32_t u_pitch,
                                       int32_t v_pitch) {
  return Packed422ToPlanes(work, work_size, Packed422(source, source_width, source_height, source_pitch),
                           {y, y_pitch, 1, width, height}, {u, u_pitch, 1, width / 2, height},
                           {v, v_pitch, 1, width / 2, height}, 1);
}

int32_t RSZ_ResizePacked422ToPlanar420(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                       int32_t source_height, int32_t source_pitch, uint8_t* y, uint8_t* u, uint8_t* v,
                                       int32_t width, int32_t height, int32_t y_pitch, int32_t u_pitch,
                                       int32_t v_pitch) {
  // Sizes are judged first here, so a small side gives kErrorInvalidArgument even when a pointer
  // is null as well.
  if (std::min({source_width, source_height, width, height}) < 3) return kErrorInvalidArgument;
  // With `down` 2 for the output, chroma row j is taken at the position of luma row 2 * j; the row
  // after it is not mixed in.
  return Packed422ToPlanes(work, work_size, Packed422(source, source_width, source_height, source_pitch),
                           {y, y_pitch, 1, width, height}, {u, u_pitch, 1, width / 2, height / 2},
                           {v, v_pitch, 1, width / 2, height / 2}, 2);
}

int32_t RSZ_ResizePacked422(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                            int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                            int32_t height, int32_t pitch) {
  if (const int32_t refused = CheckWork(work, work_size, 16, width); refused != kOk) return refused;
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  // An odd width leaves the last chroma byte alone: 5 pixels write bytes 0 to 8 of a row, not byte
  // 9.
  return ResizeFrame(Packed422(source, source_width, source_height, source_pitch),
                     Packed422(destination, width, height, pitch));
}

int32_t RSZ_ResizePacked422ToGrey(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                  int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                                  int32_t height, int32_t pitch) {
  if (const int32_t refused = CheckWork(work, work_size, 12, width); refused != kOk) return refused;
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  if (source_width < 1 || source_height < 1) return kErrorInvalidArgument;
  if (width > 0)
    imgconv::ResizeComponent<16>(Packed422(source, source_width, source_height, source_pitch).y,
                                 {destination, pitch, 1, width, height});
  return kOk;
}

int32_t RSZ_Resize24Bilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                             int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                             int32_t height, int32_t pitch) {
  if (const int32_t refused = CheckWork(work, work_size, 16, width); refused != kOk) return refused;
  return ResizePixels(source, source_width, source_height, source_pitch, destination, width, height, pitch, 3, 3);
}

int32_t RSZ_Resize32Bilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                             int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                             int32_t height, int32_t pitch) {
  // The rectangle is the whole source, so the rules of RSZ_Resize32RectBilinear hold here too: 20
  // bytes of work area a column, and sides of 3 or more.
  return RSZ_Resize32RectBilinear(work, work_size, source, source_width, source_height, source_pitch, destination,
                                  width, height, pitch, 0, 0, source_width, source_height);
}

int32_t RSZ_Resize32RectBilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                 int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                                 int32_t height, int32_t pitch, int32_t rect_x, int32_t rect_y, int32_t rect_width,
                                 int32_t rect_height) {
  if (const int32_t refused = CheckWork(work, work_size, 20, width); refused != kOk) return refused;
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  if (std::min({width, height, rect_width, rect_height}) < 3 || !imgconv::Inside(rect_x, rect_width, source_width) ||
      !imgconv::Inside(rect_y, rect_height, source_height))
    return kErrorInvalidArgument;
  // The rectangle is passed as if it were the whole source, so taps stop at its edges and pixels
  // beside it are not blended in.
  return ResizePixels(source + int64_t{rect_y} * source_pitch + int64_t{4} * rect_x, rect_width, rect_height,
                      source_pitch, destination, width, height, pitch, 4, 4);
}

int32_t RSZ_Resize32RectNearest(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                                int32_t height, int32_t pitch, int32_t rect_x, int32_t rect_y, int32_t rect_width,
                                int32_t rect_height) {
  if (const int32_t refused = CheckWork(work, work_size, 2, width); refused != kOk) return refused;
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  if (!imgconv::Inside(rect_x, rect_width, source_width) || !imgconv::Inside(rect_y, rect_height, source_height))
    return kErrorInvalidArgument;
  for (int32_t y = 0; y < height; ++y)
    for (int32_t x = 0; x < width; ++x) {
      // Only the first tap is used, counted from the rectangle's corner, and the pixel is copied
      // whole. From 3 to 2 rows, y = 1 takes row 1 of the rectangle.
      const int64_t row = rect_y + imgconv::FixedTaps<16>(y, rect_height, height).first;
      const int64_t column = rect_x + imgconv::FixedTaps<16>(x, rect_width, width).first;
      std::copy_n(source + row * source_pitch + 4 * column, 4, destination + int64_t{y} * pitch + int64_t{4} * x);
    }
  return kOk;
}

// Takes one y, u and v from each group of 4 by 2 pixels, without averaging: 640 by 480 gives three
// planes of 160 by 240.
int32_t RSZ_DecimatePacked422(const uint8_t* source, int32_t source_pitch, int32_t source_width, int32_t source_height,
                              uint8_t* y, int32_t y_pitch, uint8_t* u, int32_t u_pitch, uint8_t* v, int32_t v_pitch,
                              const FaceRect* rectangle) {
  if (source == nullptr || y == nullptr || u == nullptr || v == nullptr) return kErrorGeneral;
  FaceRect part = {0, 0, source_width, source_height};
  if (rectangle != nullptr) {
    part = *rectangle;
    if (part.left < 0 || part.top < 0 || part.right > source_width || part.bottom > source_height)
      return kErrorInvalidArgument;
    // Two pixels share four bytes, so an odd left edge would start on the second pixel and
    // exchange u and v. A left of 5 becomes 4, and the part grows by a column.
    part.left &= ~1;
  }
  for (int64_t row = 0; row < (int64_t{part.bottom} - part.top) / 2; ++row)
    for (int64_t x = 0; x < (int64_t{part.right} - part.left) / 4; ++x) {
      const uint8_t* four = source + (part.top + 2 * row) * source_pitch + 2 * int64_t{part.left} + 8 * x;
      y[row * y_pitch + x] = four[0];
      u[row * u_pitch + x] = four[1];
      v[row * v_pitch + x] = four[3];
    }
  return kOk;
}

// Keeps two luma samples and one of each chroma from every four pixels of every second row. The
// outputs have no pitch: the pointers run on from row to row, so with a width of 640 and 322
// columns a row adds 160 luma bytes and 80 of each chroma.
int32_t RSZ_DecimatePacked422Half(const uint8_t* source, int32_t source_pitch, int32_t width, int32_t height,
                                  uint8_t* y, uint8_t* u, uint8_t* v, int32_t columns) {
  if (source == nullptr || y == nullptr || u == nullptr || v == nullptr) return kErrorGeneral;
  if (width < 0 || height < 0) return kErrorInvalidArgument;
  for (int64_t row = 0; row < height / 2; ++row)
    for (int64_t x = 0; x < std::min(width, columns) / 4; ++x) {
      const uint8_t* four = source + 2 * row * source_pitch + 8 * x;
      *y++ = four[0];
      *y++ = four[4];
      *u++ = four[1];
      *v++ = four[3];
    }
  return kOk;
}

int32_t RSZ_Pack32To24(const ImageDesc* source, const ImageDesc* destination) {
  if (source == nullptr || destination == nullptr || source->plane[0] == nullptr || destination->plane[0] == nullptr)
    return kErrorGeneral;
  // The destination may be smaller than the source; then the upper left part is copied, not
  // scaled.
  if (source->format != BELVISTA_ARGB8888 || destination->format != BELVISTA_RGB888 ||
      std::min({source->width, source->height, destination->width, destination->height}) < 1 ||
      source->width < destination->width || source->height < destination->height)
    return kErrorInvalidArgument;
  using imgconv::Order;
  for (int64_t y = 0; y < destination->height; ++y)
    for (int64_t x = 0; x < destination->width; ++x)
      imgconv::StorePixel<Order::kRgb>(
          imgconv::LoadPixel<Order::kArgb>(source->plane[0] + y * source->pitch[0] + 4 * x), 0,
          destination->plane[0] + y * destination->pitch[0] + 3 * x);
  return kOk;
}
