// Rows of the edge-preserving filter.
//
// out = offset + source * gain / 256 moves a pixel towards the mean of its window: strongly where the window is flat,
// hardly where its variance is high.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"

namespace skin_soften {

// How the share a of a pixel that stays depends on the variance v. In each, a pixel stays from a variance of about eps,
// the square root of 100 eps and the cube root of 10000 eps on. Types 0 and 2 spare dark areas.
enum GainType : int32_t {
  kGainVariance = 0,  // 255 v / (v + eps)
  kGainSquare = 1,    // 255 v / (v + 100 eps / (v + 1))
  kGainCube = 2,      // 255 v / (v + 10000 eps / (v * v + 1)); only with a weight plane
};

struct SkinSoften_FilterBand {
  const BK_Plane* source;
  const BK_Plane* weight;  // null: full weight; else at least as large as the source
  BK_Plane* gain;          // both as wide as the source
  BK_Plane* offset;
  int64_t top;       // the source's row that their first row belongs to
  int32_t radius;    // the window is 2 * radius + 1 wide; at the borders it repeats the outermost pixels
  int32_t strength;  // 0 to 255
  float eps;         // above 0
  int32_t type;      // GainType
};

// Gain and offset of the source's rows from `first` to `end` - 1. Rows do not depend on how they are cut.
Result SkinSoften_LocalVarianceRows(TMemHandle memory, const SkinSoften_FilterBand& filter, int64_t first, int64_t end);

// Applies gain and offset to a whole plane. With half_size they have half the source's size, and an odd last column or
// row is left out.
void SkinSoften_BlendRows(const BK_Plane& source, const BK_Plane& gain, const BK_Plane& offset,
                          const BK_Plane& destination, bool half_size);

}  // namespace skin_soften
