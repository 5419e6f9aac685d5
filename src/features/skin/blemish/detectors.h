// Candidates for spots, from a map of contrast: luma minus the mean of the skin around it, plus 128. Each detector
// gives 255 for a spot and 0 elsewhere.
#pragma once

#include <cstdint>

#include "features/skin/blemish/face_region.h"

namespace deblemish {

inline constexpr uint8_t kSpot = 255, kDarkCore = 200, kLargeDarkCore = 220;

// Of the larger to the smaller extent along the region's own axes, squared.
double LengthRatio(Points region);

// Which regions count as spots.
struct SpotLimits {
  int64_t size;  // pixels; up to 4 times as many when the shape and darkness are those of a spot; half in `inner`
  BK_Rect inner;
  int32_t darkest;  // contrast of the darkest third; darker ones are hair, moles or shadows
};

// Pixels that are at least `depth` darker than the mean of a window of `side` pixels.
Result FindDarkSpots(TMemHandle memory, const BK_Plane& contrast, uint32_t side, int32_t depth,
                     const SpotLimits& limits, RegionGrower& grower, BK_Plane* out);
// Pixels that stand out to either side.
Result FindStrongSpots(TMemHandle memory, const BK_Plane& contrast, const SpotLimits& limits, RegionGrower& grower,
                       BK_Plane* out);
// Spots with a small dark core become kDarkCore, larger compact ones kLargeDarkCore.
void ClassifySpots(const BK_Plane& contrast, RegionGrower& grower, BK_Plane* spots);

}  // namespace deblemish
