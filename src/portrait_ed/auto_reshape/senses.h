// Brows, eyes, nose and mouth move as a whole: towards their place in another face by the full turn and shift, and by a
// part of the difference in size.
#pragma once

#include "portrait_ed/geometry/alignment.h"
#include "portrait_ed/geometry/solver.h"

namespace portrait_ed {

// What brings `source` onto `target`; sizes are compared before turning. Both are centred, `centre` is where `source`
// was.
SenseIncrement estimateSenseIncrement(PointMatrix& source, PointMatrix& target, Eigen::RowVector2f& centre);

// Moves centred points back to `centre` and on by `increment`; `strength` (0 to 1) is for the sizes.
void applySenseIncrement(PointMatrix& points, const SenseIncrement& increment, const Eigen::RowVector2f& centre,
                         float strength);

// The same in one go, but sizes are compared after turning.
void transformSenseToward(PointMatrix& source, PointMatrix& target, float strength);

}  // namespace portrait_ed
