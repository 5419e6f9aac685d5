// Softening and statistics of masks and maps.
#pragma once

#include <cstdint>

#include "kit/box_mean.h"

namespace gloss {

// What lies outside continues the plane's edge.
inline Result Soften(TMemHandle memory, BK_Plane* plane, int32_t radius, int passes = 1) {
  for (int i = 0; i < passes; ++i)
    TRY(BK_BoxMeanPaddedParallel(memory, nullptr, plane->data, plane->data, static_cast<int32_t>(plane->pitch),
                                 static_cast<int32_t>(plane->width), static_cast<int32_t>(plane->height), radius));
  return kOk;
}
// Over a window of side x side pixels; what lies outside does not count.
inline Result SoftenInside(TMemHandle memory, BK_Plane* plane, int32_t side) {
  return BK_BoxMeanClipped(memory, plane->data, plane->pitch, kit::kU8, plane->data, plane->pitch, kit::kU8,
                           plane->width, static_cast<uint32_t>(plane->height), static_cast<uint32_t>(side));
}

// How often each value above 0 occurs.
struct Histogram {
  int64_t count[256] = {};
  int64_t total = 0;

  void Add(uint8_t value) { ++count[value]; }
  void Close() {
    count[0] = 0;
    for (const int64_t n : count) total += n;
  }
  // The first value, from below or from above, up to which `part` of all lie; `none` when that is never reached.
  int FromBelow(float part, int none) const {
    for (int64_t i = 0, sum = 0; i < 256; ++i)
      if (static_cast<float>(sum += count[i]) >= part * static_cast<float>(total)) return static_cast<int>(i);
    return none;
  }
  int FromAbove(float part) const {
    int64_t sum = 0;
    for (int i = 255; i >= 0; --i)
      if (static_cast<float>(sum += count[i]) >= part * static_cast<float>(total)) return i;
    return -1;
  }
};

inline Histogram HistogramOf(const BK_Plane& plane) {
  Histogram histogram;
  for (int64_t y = 0; y < plane.height; ++y)
    for (int64_t x = 0; x < plane.width; ++x) histogram.Add(plane.data[y * plane.pitch + x]);
  histogram.Close();
  return histogram;
}

}  // namespace gloss
