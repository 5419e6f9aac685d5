// What draws single pixels of a warp: the sampler, the copier of chroma and the light, for all pixel formats.
//
// Templates take the bytes of a pixel in its first plane and how many of them are drawn: 1 (luma) or 3 (colours).
#pragma once

#include "pixels/view.h"
#include "portrait_ed/warp/render.h"
#include "portrait_ed/warp/triangles.h"

namespace portrait_ed {

// One plane to sample from.
struct Sampler {
  const uint8_t* data;
  int64_t pitch;
  int32_t width, height;  // at least 2

  // Between four pixels, by positions at or right and below of the first. What lies beyond the last column or row takes
  // the last sample. kInside: the position is known to lie before them.
  template <int kBytes, int kDrawn, bool kInside = false>
  void Sample(int32_t x, int32_t y, uint8_t* out) const {
    int32_t column = x >> kFraction, row = y >> kFraction;
    if constexpr (!kInside) {
      column = std::min(column, width - 2);
      row = std::min(row, height - 2);
    }
    int32_t right = x - (column << kFraction), down = y - (row << kFraction);
    if constexpr (!kInside) {
      right = std::min(right, kOne);
      down = std::min(down, kOne);
    }
    const uint8_t* above = data + row * pitch + column * kBytes;
    const uint8_t* below = above + pitch;
    for (int i = 0; i < kDrawn; ++i) {
      const int32_t top = above[i] + ((above[i + kBytes] - above[i]) * right >> kFraction);
      const int32_t bottom = below[i] + ((below[i + kBytes] - below[i]) * right >> kFraction);
      out[i] = static_cast<uint8_t>(top + ((bottom - top) * down >> kFraction));
    }
  }
};

// From one picture to another of the same format. `from` may be a part of the picture: positions count from its corner.
class Brush {
 public:
  Brush(const pixels::View& to, const pixels::View& from);

  int64_t width() const { return to_.width; }
  int64_t height() const { return to_.height; }
  const Sampler& sampler() const { return sampler_; }
  uint8_t* Pixel(int64_t x, int64_t y) const { return first_ + y * to_.pitch[0] + x * bytes_; }

  // Calls draw(bytes, drawn) with the format's two template arguments.
  template <typename Draw>
  void WithFormat(Draw&& draw) const {
    using std::integral_constant;
    if (colours_)
      bytes_ == 3 ? draw(integral_constant<int, 3>(), integral_constant<int, 3>())
                  : draw(integral_constant<int, 4>(), integral_constant<int, 3>());
    else
      bytes_ == 1 ? draw(integral_constant<int, 1>(), integral_constant<int, 1>())
                  : draw(integral_constant<int, 2>(), integral_constant<int, 1>());
  }

  // Copies the nearest chroma if the pixel is the first to use its own. Chroma isn't mixed.
  void CopyChroma(int64_t x, int64_t y, int32_t from_x, int32_t from_y) const {
    if (has_chroma_) CopySharedChroma(x, y, from_x, from_y);
  }
  bool has_chroma() const { return has_chroma_; }
  // Pixels from one that is the first to the next below.
  int chroma_rows() const { return 1 << to_.layout->chroma_y; }

  // Strengths below 256 for the two curves.
  template <int kDrawn>
  void Light(uint8_t* pixel, int32_t dark, int32_t bright) const {
    if (dark == 0 && bright == 0) return;
    if constexpr (kDrawn == 1)
      *pixel = Blend(*pixel, dark, bright);
    else
      LightColours(pixel, dark, bright);
  }

 private:
  uint8_t Blend(int32_t value, int32_t dark, int32_t bright) const {
    const int32_t darker = ((256 - dark) * value + dark * curves_.dark[value]) >> 8;
    return static_cast<uint8_t>((bright * curves_.bright[darker] + darker * (256 - bright)) >> 8);
  }
  void LightColours(uint8_t* pixel, int32_t dark, int32_t bright) const;
  void CopySharedChroma(int64_t x, int64_t y, int32_t from_x, int32_t from_y) const;

  pixels::View to_, from_;
  std::array<pixels::Samples, 3> to_parts_, from_parts_;
  const LightCurves& curves_ = lightCurves();
  Sampler sampler_;
  uint8_t* first_;  // the first drawn byte of the first pixel
  int bytes_;
  bool colours_, has_chroma_;
};

}  // namespace portrait_ed
