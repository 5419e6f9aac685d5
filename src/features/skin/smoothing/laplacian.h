// Laplacian steps: a plane becomes a blurred one of half its size, and what that one misses. Merged again, the details
// may be weakened or lifted. Odd sizes are rounded up.
#pragma once

#include "kit/image.h"

struct SkinSoftenLaplacianLevel {
  OwnedPlane low;      // (width + 1) / 2 x (height + 1) / 2
  OwnedBuffer detail;  // width x height, kit::kS8; differences beyond -128 ... 127 are cut off
};

// Reduces with the weights [1 2 1] in both directions, centred on the odd columns and rows.
Result SkinSoften_PyrDown(TMemHandle memory, const BK_Plane* source, BK_Plane* half);

// Allocates and fills the level.
Result SkinSoften_LaplacianSplit(TMemHandle memory, const BK_Plane* source, SkinSoftenLaplacianLevel* level);
// `detail_gain` in per cent; 100 gives back what was split. `out` has the size of the details.
// With a mask, of 1/scale of that size (a power of two), the gain counts where it is set, and less for dark details.
Result SkinSoften_LaplacianMerge(TMemHandle memory, const SkinSoftenLaplacianLevel* level, int64_t detail_gain,
                                 BK_Plane* out, const BK_Plane* mask = nullptr, int64_t scale = 1);
