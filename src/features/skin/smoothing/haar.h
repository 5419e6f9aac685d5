// One step down to half the size and back. The step down takes the mean of every 2 x 2 pixels. The step back changes
// the four pixels of a block by as much as their mean was changed, so nothing finer is lost, and an unchanged mean
// gives the picture back. Only whole blocks count: an odd last column or row takes no part.
#pragma once

#include "kit/image.h"

// `half` has half the source's size, rounded down; kErrorInvalidArgument otherwise, here and below.
Result SkinSoften_HaarForward(const BK_Plane* source, BK_Plane* half);
// `source` as it was in the step down; the destination may be the source.
Result SkinSoften_HaarInverse(const BK_Plane* source, const BK_Plane* half, BK_Plane* destination);
// The same with the differences of columns, rows and diagonals each times a gain, where `mask` (null: everywhere) is
// set. The mask has 1/scale of half's size, scale being rounded up to a power of two.
Result SkinSoften_HaarInverseMasked(const BK_Plane* mask, int64_t scale, const BK_Plane* source, const BK_Plane* half,
                                    const float (&gains)[3], BK_Plane* destination);
// The step back of the video road: details are rounded down each for itself, so a picture comes back up to 3 levels
// darker in places.
Result SkinSoften_HaarInverse8(const BK_Plane* source, const BK_Plane* half, BK_Plane* destination);
