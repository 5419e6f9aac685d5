// The faces that automatic reshaping compares a face with, and the mixes of them that it moves a face towards.
//
// A shape is a face of 122 points: their x, then their y. Those of the table are centred, of size 1 and turned alike.
#pragma once

#include <Eigen/Core>
#include <array>

#include "face/landmarks.h"
#include "portrait_ed/geometry/solver.h"

namespace portrait_ed {

using FaceShape = Eigen::VectorXf;

inline constexpr int kShapeSize = 2 * face::landmarks::kLandmarks;
constexpr int Y(int point) { return point + face::landmarks::kLandmarks; }

// A weight for the x and the y of every point.
FaceShape PointWeights(float jaw_sides, float chin, float features);

class FaceShapes {
 public:
  static constexpr int kFaces = 1445, kClosest = 50;
  static constexpr float kWidthWeight = 0.2f, kChinWeight = 0.5f;  // of a slim mix

  FaceShapes();

  const FaceShape& mean() const { return mean_; }

  // Picks the faces that are most like `face`; answers their columns, the nearest first. What weighs 0 isn't looked at.
  std::array<int, kClosest> SelectClosest(const FaceShape& face, const FaceShape& weights);

  // Of all mixes y of the selected faces the one for which
  //     sum(weights * y^2) / 2 + sum(pull * y)
  // is least. `slim` adds the squares of the jaw's widths and of the chin's height.
  FaceShape Mix(const FaceShape& weights, const FaceShape& pull, bool slim);

 private:
  const float* table_;  // a row for each coordinate, a column for each face
  FaceShape mean_;
  Eigen::Matrix<float, kShapeSize, kClosest, Eigen::RowMajor> closest_;
  SimplexQpSolver solver_;
};

}  // namespace portrait_ed
