// Makeup without the engine: a context for as long as a scene lives, and frames as it takes them.
#pragma once

#include "kit/layout.h"
#include "makeup/makeup.h"

class OwnedMakeup {
 public:
  OwnedMakeup() { static_cast<void>(MK_Create(nullptr, &context_)); }
  ~OwnedMakeup() { MK_Destroy(context_); }
  OwnedMakeup(const OwnedMakeup&) = delete;
  OwnedMakeup& operator=(const OwnedMakeup&) = delete;
  MakeupContext* get() const { return context_; }

 private:
  MakeupContext* context_ = nullptr;
};

// A view of the frame with the makeup engine's format number.
inline ImageDesc MakeupPictureOf(const BK_Image& frame) {
  const pixels::View view = kit::PixelsOf(frame);
  ImageDesc image = {};
  image.format = view.layout->makeup;
  image.width = static_cast<int32_t>(view.width);
  image.height = static_cast<int32_t>(view.height);
  for (int i = 0; i < view.layout->planes; ++i) {
    image.plane[i] = view.plane[i];
    image.pitch[i] = static_cast<int32_t>(view.pitch[i]);
  }
  return image;
}
