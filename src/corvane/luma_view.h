// The luma of a picture in any YUV format, as a plane: the picture's own pixels where luma has a plane, else a copy
// that WriteBack puts into the picture.
#pragma once

#include "kit/buffer.h"
#include "kit/image.h"

namespace corvane {

class LumaView {
 public:
  LumaView(TMemHandle memory, const BK_Image& image) : image_(image) {
    const bool packed = image.format == kKitYuyv || image.format == kKitYuv;
    if (packed) {
      copy_ = OwnedImage(memory, kKitGrey, image.width, image.height);
      if (!copy_) {
        result_ = kErrorNoMemory;
        return;
      }
    }
    result_ = BK_NormalizeImage(&image_);
    if (result_ != kOk) return;
    BK_Image grey = packed ? *copy_ : BK_Image{};
    if (image_.format == kKitGrey)
      grey = image_;
    else
      result_ = BK_ExchangeLuma(&image_, &grey, 0, nullptr);
    if (result_ == kOk) plane_ = BK_LumaPlaneOfImage(&grey);
  }

  Result result() const { return result_; }
  BK_Plane& plane() { return plane_; }
  Result WriteBack() { return copy_ ? BK_ExchangeLuma(&image_, copy_.get(), 1, nullptr) : Result(kOk); }

 private:
  BK_Image image_;
  OwnedImage copy_;
  BK_Plane plane_ = {};
  Result result_ = kOk;
};

}  // namespace corvane
