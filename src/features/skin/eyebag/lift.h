// Brightens a lens-shaped region below each eye.
#pragma once

#include <algorithm>

#include "features/skin/eyebag/eyes.h"

namespace depouch {

// Weakens `mask` where `luma` is dark: lashes and the eye itself. The mask covers the same part of the picture as
// `luma`, at any smaller size.
Result Depouch_ProtectDarkPixels(TMemHandle memory, const BK_Plane& luma, BK_Plane* mask);

// Rims of glasses are too thin to count as a class of brightness. What has less than half of the bag's mean luma keeps
// its value; above, changes set in softly.
class DarkGuard {
 public:
  explicit DarkGuard(int32_t mean) : dark_(mean / 2), range_(dark_ / 2 + 1) {}
  uint8_t Moved(int32_t old, int32_t to) const {
    return static_cast<uint8_t>(old + (to - old) * std::clamp(old - dark_, 0, range_) / range_);
  }

 private:
  int32_t dark_, range_;
};

// Both eyes get the lift that suits the darker one. Level 0 to 100.
Result Depouch_LiftEyeRegions(TMemHandle memory, const Eyes& eyes, int64_t level, const BK_Image& image);

}  // namespace depouch
