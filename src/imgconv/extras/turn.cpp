/*
 * Turns and mirrors two-plane 4:2:0 pictures, and blends a tone table into a picture under a mask.
 * The turning calls differ in the function that maps a source position to its destination; Move
 * applies it to luma bytes, then to chroma pairs, each with that plane's own size. The tone call
 * uses none of this and edits its picture in place, by blocks of 2 x 2.
 */
#include "imgconv/extras/turn.h"

#include <algorithm>

#include "platform/result.h"

namespace {

struct Spot {
  int64_t x, y;
};

// Moves units of `bytes` bytes; `place` says where the one at (x, y) goes on a grid of width x height.
template <typename Place>
void MovePlane(const uint8_t* from, int64_t from_pitch, uint8_t* to, int64_t to_pitch, int64_t width, int64_t height,
               int bytes, Place place) {
  // Writes land out of source order, so the two planes must not overlap.
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x) {
      const Spot spot = place(x, y, width, height);
      std::copy_n(from + y * from_pitch + x * bytes, bytes, to + spot.y * to_pitch + spot.x * bytes);
    }
}

template <typename Place>
int32_t Move(const ImageDesc* source, const ImageDesc* destination, Place place) {
  for (const ImageDesc* picture : {source, destination})
    if (picture == nullptr || picture->plane[0] == nullptr || picture->plane[1] == nullptr) return kErrorGeneral;
  MovePlane(source->plane[0], source->pitch[0], destination->plane[0], destination->pitch[0], source->width,
            source->height, 1, place);
  // Units of two bytes keep the order inside each chroma pair.
  MovePlane(source->plane[1], source->pitch[1], destination->plane[1], destination->pitch[1], source->width / 2,
            source->height / 2, 2, place);
  return kOk;
}

template <typename Place>
int32_t MoveNv21(const ImageDesc* source, const ImageDesc* destination, Place place) {
  // A null source passes on to Move, which reports it as kErrorGeneral.
  if (source != nullptr && source->format != BELVISTA_NV21) return kErrorInvalidArgument;
  return Move(source, destination, place);
}

// Never lowers `value`: a negative step counts as 0, and the sum stops at 255.
uint8_t Lighter(uint8_t value, int64_t step, int64_t most) {
  return static_cast<uint8_t>(std::min<int64_t>(value + std::clamp<int64_t>(step, 0, most), 255));
}

}  // namespace

int32_t CVT_RotateSemiPlanar(const ImageDesc* source, ImageDesc* destination, int32_t mode) {
  // A clockwise quarter turn: with w = 4 and h = 2, (0, 0) goes to (1, 0). The destination needs
  // room for swapped sides.
  if (mode == 1)
    return Move(source, destination, [](int64_t x, int64_t y, int64_t, int64_t h) { return Spot{h - 1 - y, x}; });
  if (mode == 3)
    return Move(source, destination, [](int64_t x, int64_t y, int64_t w, int64_t) { return Spot{y, w - 1 - x}; });
  // Modes other than 1 and 3 all give a half turn.
  return Move(source, destination, [](int64_t x, int64_t y, int64_t w, int64_t h) {
    return Spot{w - 1 - x, h - 1 - y};
  });
}

int32_t CVT_MirrorNv21(const ImageDesc* source, ImageDesc* destination) {
  return MoveNv21(source, destination, [](int64_t x, int64_t y, int64_t w, int64_t) { return Spot{w - 1 - x, y}; });
}

int32_t CVT_FlipNv21(const ImageDesc* source, ImageDesc* destination) {
  return MoveNv21(source, destination, [](int64_t x, int64_t y, int64_t, int64_t h) { return Spot{x, h - 1 - y}; });
}

int32_t CVT_ApplyToneLut(const ToneImage* image, const uint8_t* mask, uint64_t mask_pitch, const uint32_t* table,
                         int64_t strength) {
  if (image == nullptr || image->data == nullptr || mask == nullptr || table == nullptr) return kErrorGeneral;
  uint8_t* chroma = image->data + int64_t{image->width} * image->height;
  const int64_t whole = image->width / 16 * 16;  // the last columns have a rule of their own for chroma
  // An odd last row or column has no full block and stays as it is.
  for (int64_t y = 0; y + 1 < image->height; y += 2)
    for (int64_t x = 0; x + 1 < image->width; x += 2) {
      const uint8_t* shown = mask + static_cast<uint64_t>(y) * mask_pitch + x;
      // Four mask bytes sum to at most 1020, so `share` ends at 255 of 256: luma 100 with table
      // value 200 then becomes 199. A mask of 0 leaves luma unchanged.
      const int64_t sum = shown[0] + shown[1] + shown[mask_pitch] + shown[mask_pitch + 1], share = sum >> 2;
      const int64_t step = (strength * sum) >> 10;
      for (const int64_t at : {int64_t{0}, int64_t{1}, int64_t{image->luma_pitch}, int64_t{image->luma_pitch} + 1}) {
        uint8_t& luma = image->data[y * image->luma_pitch + x + at];
        luma = static_cast<uint8_t>((luma * (256 - share) + table[luma] * share) >> 8);
      }
      uint8_t& v = chroma[y / 2 * image->chroma_pitch + x];
      uint8_t& u = chroma[y / 2 * image->chroma_pitch + x + 1];
      if (x < whole) {
        // With v = 160 and step = 255, the target is 169 and the gain 9 * 255 >> 8 = 8, giving
        // 168.
        if (v > 128) v = Lighter(v, ((128 + ((v - 128) * 332 >> 8) - v) * step) >> 8, 9);
        if (u < 128) u = Lighter(u, ((128 + ((u - 128) * 102 >> 8) - u) * step) >> 8, 9);
      } else {
        if (v > 128) v = Lighter(v, ((128 - v) * step) >> 8, 4);
        if (u < 128) u = Lighter(u, ((127 - u) * step) >> 8, 9);
      }
    }
  return kOk;
}
