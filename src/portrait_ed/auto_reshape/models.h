// Automatic reshaping: a face moves towards the faces of a table that are most like it, and keeps looking like itself.
#pragma once

#include "portrait_ed/auto_reshape/face_shapes.h"
#include "portrait_ed/geometry/solver.h"
#include "tv/tv.h"

namespace portrait_ed {

// What the models remember of one face from frame to frame of a video.
struct AutoReshapeState {
  ReshapeSmoother smoother;
  FaceShape offset;  // found when the face was first seen from the front, and kept from then on; empty before
};

// Landmarks come and go as 244 rows of float: x of the 122 points in pixels, then y. Calls share scratch memory: one
// thread at a time.
class AutoReshapeModels {
 public:
  // The jaw and every feature; turned faces move less, and not at all from a yaw of 38 or a pitch of 30 degrees on.
  // `pose` is (roll, yaw, pitch). `state` is the face's own and only used in previews.
  tv::Mat autoFaceReshape(const tv::Mat& landmarks, const float pose[3], bool preview, AutoReshapeState& state);

  // The jaw alone, narrower and with the chin at an even height.
  tv::Mat autoThinFace(const tv::Mat& landmarks);

  // Brows, eyes, nose and mouth alone.
  tv::Mat autoBeautifySenses(const tv::Mat& landmarks);

  const FaceShape& meanShape() const { return faces_.mean(); }

 private:
  FaceShapes faces_;
};

}  // namespace portrait_ed
