// What process calls begin with: the two pictures and the faces' levels.
#pragma once

#include <algorithm>

#include "corvane/corvane.h"
#include "platform/result.h"

namespace corvane {

// Both must have one size and one format.
inline Result OpenPictures(const EngineImage* source, const EngineImage* destination, BK_Image* from, BK_Image* to) {
  *from = BK_ImageFromEngineDesc(source);
  *to = BK_ImageFromEngineDesc(destination);
  if (from->width != to->width || from->height != to->height) return kErrorOtherWidth;
  if (from->format != to->format) return kErrorUnsupportedFormat;
  const Result result = BK_NormalizeImage(from);
  return result != kOk ? result : BK_NormalizeImage(to);
}

// 0 to 100; configuration files hold any number.
inline int32_t Percent(int64_t value) { return static_cast<int32_t>(std::clamp<int64_t>(value, 0, 100)); }
inline int64_t PercentOf(const int64_t* levels, int64_t face) { return Percent(levels[face]); }

}  // namespace corvane
