// The caller's picture in any of its formats, and smaller pictures taken out of it.
#pragma once

#include <array>

#include "kit/image.h"
#include "pixels/view.h"
#include "skinmask/skinmask.h"

namespace skinmask {

enum class FormatSet : uint8_t { kFrames, kFramesAndYuv444 };
// kSkinMaskNullPointer, kSkinMaskUnsupportedFormat, or kSkinMaskInvalidParameter for a frame without pixels.
Result OpenFrame(const SkinMaskImage* image, FormatSet formats, pixels::View* frame);

// In one plane: chroma then follows its pixel when the frame is sampled.
inline bool IsPacked(const pixels::View& frame) { return frame.layout->planes == 1; }
// Whole chroma samples of a frame.
inline int64_t ChromaWidth(const pixels::View& frame) { return frame.width >> frame.layout->chroma_x; }
inline int64_t ChromaHeight(const pixels::View& frame) { return frame.height >> frame.layout->chroma_y; }

// Which source sample belongs to which of the picture's: (start + i * step) >> shift from `origin` on, inside the
// frame.
struct Axis {
  int64_t origin, start, step, shift, size;
  int64_t At(int64_t i) const;
};

// Nearest samples of a part of a frame, or of all of it.
class Sampler {
 public:
  // The whole frame at width x height.
  Sampler(const pixels::View& frame, int64_t width, int64_t height);
  // Every `scale`-th pixel from the corner on. An even corner keeps luma and chroma together.
  Sampler(const pixels::View& frame, kit::Point corner, float scale, int64_t width, int64_t height);
  // The same over a part of the frame. A side may come out as 0.
  Sampler(const pixels::View& frame, const kit::Rect& part, float scale);
  int64_t width() const { return width_; }
  int64_t height() const { return height_; }

  // Byte offsets in a row of luma and, for every two pixels, in a row of chroma. `offsets` has ColumnCount() entries.
  int64_t ColumnCount() const { return width_ + (width_ + 1) / 2; }
  void FindColumns(int32_t* offsets) const;
  struct Row {
    const uint8_t *y, *u, *v;
  };
  Row RowAt(int64_t y) const;

 private:
  const pixels::View& frame_;
  std::array<pixels::Samples, 3> part_;  // Y, U, V
  int64_t width_, height_;
  Axis luma_x_, luma_y_, chroma_x_, chroma_y_;
};

// What the three planes of a face's picture hold.
enum class Colours : uint8_t {
  kPairs,  // Y, U and V, one chroma for every two pixels: what frames give
  kYuv,
  kBgr,
};

// A face in working size, a plane for each component.
class FacePicture {
 public:
  FacePicture() = default;
  // Empty without memory.
  FacePicture(TMemHandle memory, const Sampler& sampler);
  // From pixels of three bytes.
  FacePicture(TMemHandle memory, Colours colours, const uint8_t* pixels, int64_t pitch, int64_t width, int64_t height);
  // Of a picture in blue, green and red.
  FacePicture ToYuv(TMemHandle memory) const;

  explicit operator bool() const { return static_cast<bool>(bytes_); }
  int64_t width() const { return width_; }
  int64_t height() const { return height_; }
  Colours colours() const { return colours_; }
  const uint8_t* Y(int64_t y) const { return bytes_.get() + y * pitch_; }
  const uint8_t* U(int64_t y) const { return Y(height_ + y); }
  const uint8_t* V(int64_t y) const { return Y(2 * height_ + y); }

 private:
  MemBlock<uint8_t> bytes_;
  int64_t width_ = 0, height_ = 0, pitch_ = 0;
  Colours colours_ = Colours::kPairs;
};

}  // namespace skinmask
