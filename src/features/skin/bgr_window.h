// A part of a picture as packed B, G, R: the picture's own pixels when it has that format, else a copy that WriteBack
// converts back.
#pragma once

#include "kit/convert.h"
#include "kit/image.h"

namespace skin {

class BgrWindow {
 public:
  // Left and top of `rect` are even.
  BgrWindow(TMemHandle memory, const BK_Image& image, const kit::Rect& rect)
      : view_(PartOf(image, rect)), colours_(view_) {
    if (image.format == kKitBgr) return;
    copy_ = OwnedImage(memory, kKitBgr, view_.width, view_.height);
    result_ = copy_ ? BK_ConvertImage(&view_, copy_.get()) : Result(kErrorNoMemory);
    colours_ = *copy_;
  }

  Result result() const { return result_; }
  // Runs use(bgr, x, y) for every pixel; coordinates count from the window's corner.
  template <typename Use>
  void ForPixels(Use&& use) {
    for (int32_t y = 0; y < colours_.height; ++y) {
      uint8_t* bgr = colours_.buffer + int64_t{y} * colours_.pitch[0];
      for (int32_t x = 0; x < colours_.width; ++x, bgr += 3) use(bgr, x, y);
    }
  }
  Result WriteBack() { return copy_ ? BK_ConvertImage(copy_.get(), &view_) : Result(kOk); }

 private:
  BK_Image view_, colours_;
  OwnedImage copy_;
  Result result_ = kOk;
};

}  // namespace skin
