#include "skinmask/frame.h"

#include <algorithm>

#include "kit/convert.h"
#include "platform/saturate.h"

namespace skinmask {

Result OpenFrame(const SkinMaskImage* image, FormatSet formats, pixels::View* frame) {
  if (image == nullptr) return kSkinMaskNullPointer;
  const pixels::Layout* layout = pixels::LayoutOfSkinMask(image->format);
  if (layout == nullptr || !layout->yuv) return kSkinMaskUnsupportedFormat;
  if (image->format == kSkinMaskYuv444 && formats == FormatSet::kFrames) return kSkinMaskUnsupportedFormat;
  if (image->width >> layout->chroma_x < 1 || image->height >> layout->chroma_y < 1) return kSkinMaskInvalidParameter;
  *frame = pixels::ViewOf(layout, image->width, image->height, image->plane, image->pitch);
  if (frame->layout == nullptr) return kSkinMaskNullPointer;
  return kOk;
}

int64_t Axis::At(int64_t i) const { return std::clamp<int64_t>(origin + ((start + i * step) >> shift), 0, size - 1); }

Sampler::Sampler(const pixels::View& frame, int64_t width, int64_t height)
    : frame_(frame), part_(frame.Parts()), width_(width), height_(height) {
  const auto axis = [&frame](int64_t from, int64_t to, int64_t size) -> Axis {
    return IsPacked(frame) ? Axis{0, 0, (from << 16) / to, 16, size} : Axis{0, 128, from * 256 / to, 8, size};
  };
  luma_x_ = axis(frame.width, width, frame.width);
  luma_y_ = axis(frame.height, height, frame.height);
  chroma_x_ = axis(frame.width, width, ChromaWidth(frame));
  chroma_y_ = axis(frame.height, height, ChromaHeight(frame));
}

Sampler::Sampler(const pixels::View& frame, kit::Point corner, float scale, int64_t width, int64_t height)
    : frame_(frame), part_(frame.Parts()), width_(width), height_(height) {
  const auto step = SaturatingTruncate<int32_t>(scale * 256);
  const int right_shift = ChromaWidth(frame) < frame.width, down_shift = ChromaHeight(frame) < frame.height;
  luma_x_ = {corner.x, 128, step, 8, frame.width};
  luma_y_ = {corner.y, 128, step, 8, frame.height};
  chroma_x_ = {corner.x >> right_shift, 128, step, 8, ChromaWidth(frame)};
  chroma_y_ = {corner.y >> down_shift, 128, step, 8, ChromaHeight(frame)};
}

Sampler::Sampler(const pixels::View& frame, const kit::Rect& part, float scale)
    : Sampler(frame, kit::Point{part.left, part.top}, scale, 0, 0) {
  const auto size = [scale](int64_t pixels) {
    return std::max<int64_t>(SaturatingTruncate<int32_t>(static_cast<float>(pixels) / scale), 0);
  };
  width_ = size(int64_t{part.right} - part.left);
  height_ = size(int64_t{part.bottom} - part.top);
  if (!IsPacked(frame)) return;
  // Packed pixels are spread over exactly the part that lies inside the frame.
  const int64_t left = std::clamp<int64_t>(part.left, 0, frame.width - 1);
  const int64_t top = std::clamp<int64_t>(part.top, 0, frame.height - 1);
  const int64_t columns = std::clamp<int64_t>(part.right, 0, frame.width) - left;
  const int64_t rows = std::clamp<int64_t>(part.bottom, 0, frame.height) - top;
  width_ = size(columns);
  height_ = size(rows);
  luma_x_ = {left & ~int64_t{1}, 0, (columns << 16) / std::max<int64_t>(width_, 1), 16, frame.width};
  luma_y_ = {top, 0, (rows << 16) / std::max<int64_t>(height_, 1), 16, frame.height};
}

void Sampler::FindColumns(int32_t* offsets) const {
  for (int64_t x = 0; x < width_; ++x) offsets[x] = static_cast<int32_t>(luma_x_.At(x) * part_[0].step);
  for (int64_t pair = 0; pair < (width_ + 1) / 2; ++pair) {
    // Packed pixels bring the chroma of the pair's second pixel.
    const int64_t column = IsPacked(frame_) ? std::min<int64_t>(luma_x_.At(2 * pair + 1) / 2, ChromaWidth(frame_) - 1)
                                            : chroma_x_.At(pair);
    offsets[width_ + pair] = static_cast<int32_t>(column * part_[1].step);
  }
}

Sampler::Row Sampler::RowAt(int64_t y) const {
  // A frame with chroma for every row brings it with the row.
  const int64_t chroma = ChromaHeight(frame_) == frame_.height ? luma_y_.At(y) : chroma_y_.At(y / 2);
  return {part_[0].data + luma_y_.At(y) * part_[0].pitch, part_[1].data + chroma * part_[1].pitch,
          part_[2].data + chroma * part_[2].pitch};
}

FacePicture::FacePicture(TMemHandle memory, const Sampler& sampler)
    : width_(sampler.width()), height_(sampler.height()), pitch_(BK_Align4(sampler.width())) {
  MemBlock<int32_t> columns(memory, sampler.ColumnCount());
  MemBlock<uint8_t> bytes(memory, 3 * pitch_ * height_);
  if (!columns || !bytes) return;
  bytes_ = std::move(bytes);
  sampler.FindColumns(columns.get());
  const int32_t *luma = columns.get(), *chroma = luma + width_;
  const auto row = [this](int64_t y) { return bytes_.get() + y * pitch_; };
  for (int64_t y = 0; y < height_; ++y) {
    const Sampler::Row from = sampler.RowAt(y);
    uint8_t *to_y = row(y), *to_u = row(height_ + y), *to_v = row(2 * height_ + y);
    for (int64_t x = 0; x < width_; ++x) {
      to_y[x] = from.y[luma[x]];
      to_u[x] = from.u[chroma[x / 2]];
      to_v[x] = from.v[chroma[x / 2]];
    }
  }
}

FacePicture::FacePicture(TMemHandle memory, Colours colours, const uint8_t* pixels, int64_t pitch, int64_t width,
                         int64_t height)
    : bytes_(memory, 3 * BK_Align4(width) * height),
      width_(width),
      height_(height),
      pitch_(BK_Align4(width)),
      colours_(colours) {
  for (int64_t y = 0; bytes_ && y < height; ++y) {
    const uint8_t* from = pixels + y * pitch;
    for (int64_t c = 0; c < 3; ++c) {
      uint8_t* to = bytes_.get() + (c * height + y) * pitch_;
      for (int64_t x = 0; x < width; ++x) to[x] = from[3 * x + c];
    }
  }
}

FacePicture FacePicture::ToYuv(TMemHandle memory) const {
  FacePicture out;
  out.bytes_ = MemBlock<uint8_t>(memory, 3 * pitch_ * height_);
  out.width_ = width_, out.height_ = height_, out.pitch_ = pitch_;
  out.colours_ = Colours::kYuv;
  const int64_t plane = pitch_ * height_;
  for (int64_t i = 0; out && i < plane; ++i) {
    uint32_t yuv;
    BK_RgbToYuv(uint32_t{bytes_[i + 2 * plane]} << 16 | bytes_[i + plane] << 8 | bytes_[i], &yuv);
    out.bytes_[i] = static_cast<uint8_t>(yuv >> 16);
    out.bytes_[i + plane] = static_cast<uint8_t>(yuv >> 8);
    out.bytes_[i + 2 * plane] = static_cast<uint8_t>(yuv);
  }
  return out;
}

}  // namespace skinmask
