// Pictures as camera frames, for tests, benchmarks and the gallery.
#pragma once

#include <vector>

#include "kit/convert.h"
#include "kit/image.h"
#include "kit/layout.h"

// From bytes B, G, R without gaps. The frame has a gap behind every row, in each plane another, as some cameras leave
// them.
inline OwnedImage FrameOf(const std::vector<uint8_t>& bgr, int width, int height, uint32_t format = kKitNv21) {
  constexpr int32_t kGap = 32;
  OwnedImage frame(nullptr, format, (width & ~1) + kGap, height & ~1);
  frame->width -= kGap;
  for (const int plane : {1, 2})
    if (frame->plane[plane] != nullptr) frame->pitch[plane] -= 4 * plane;
  BK_Image source = {};
  source.width = frame->width;
  source.height = frame->height;
  source.format = kKitBgr;
  source.pitch[0] = width * 3;
  source.buffer = const_cast<uint8_t*>(bgr.data());
  static_cast<void>(BK_ConvertImage(&source, frame.get()));
  return frame;
}

// A view of the frame as the engine passes it on.
inline EngineImage EngineViewOf(const BK_Image& frame) {
  EngineImage view = {};
  static_cast<BK_Image&>(view) = frame;
  view.format = static_cast<uint32_t>(kit::LayoutOf(frame.format)->engine);
  return view;
}
