// From a face's 122 landmarks to the points that steer the mesh: 288 dense points, which the modifiers move, and from
// them 626, 572, 410, 344 (classes 0 to 3) or 620 (looking down) sense points.
#pragma once

#include "tv/tv.h"

namespace portrait_ed {

void buildDenseLandmarks(tv::Mat& out, const tv::Mat& landmarks, int rotation, int variant);
// `create`: makes `points` anew, with the outer ring, which later calls leave where it is. `edges` becomes the index
// pairs of the lines between the points unless it is the none matrix.
void buildSensePoints(tv::Mat& points, const tv::Mat& dense, int rotation, int variant, bool create, tv::Mat& edges,
                      const tv::Mat& spare);

}  // namespace portrait_ed
