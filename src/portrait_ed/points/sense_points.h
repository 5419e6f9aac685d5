// A face's sense points: samples of smooth lines along its features, outline and surroundings. The picture is drawn
// anew through a net of triangles over them.
#pragma once

#include <vector>

#include "portrait_ed/points/dense_points.h"

namespace portrait_ed {

// The most that a rotation class gives; a face seen from the front does.
inline constexpr int kMaxSenseCount = 626;

// Neighbours in the list that belong to one line.
struct SenseSegment {
  int32_t start;
  int32_t count;
  bool closed;  // the last point is joined to the first
};

// Writes the points and answers how many. `with_surroundings` adds the ring round the face and the line above the
// brows, which stay where they are when the face is reshaped. `segments` may be null.
int sensePoints(Point2f out[kMaxSenseCount], const Point2f dense[kDenseCount], int rotation, int variant,
                bool with_surroundings, std::vector<SenseSegment>* segments);

}  // namespace portrait_ed
