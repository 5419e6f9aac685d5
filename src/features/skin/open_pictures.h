// The two pictures of a process call.
#pragma once

#include "kit/corvane/corvane.h"
#include "platform/result.h"

namespace skin {

// Both must have one size and one format.
inline Result OpenPictures(const EngineImage* source, const EngineImage* destination, BK_Image* from, BK_Image* to) {
  *from = BK_ImageFromEngineDesc(source);
  *to = BK_ImageFromEngineDesc(destination);
  if (from->width != to->width || from->height != to->height) return kErrorOtherWidth;
  if (from->format != to->format) return kErrorUnsupportedFormat;
  const Result result = BK_NormalizeImage(from);
  return result != kOk ? result : BK_NormalizeImage(to);
}

}  // namespace skin
