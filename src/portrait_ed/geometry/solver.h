// The mixture of known faces that comes nearest to a face, and what steadies the answer over the frames of a video.
#pragma once

#include <Eigen/Core>
#include <array>
#include <vector>

namespace portrait_ed {

// Minimises x'Gx / 2 + f'x for x >= 0 whose sum is at most 1.
class SimplexQpSolver {
 public:
  explicit SimplexQpSolver(int n) : count_(n) {}
  // `x` holds the start and becomes the answer.
  void solve(const Eigen::MatrixXf& g, const Eigen::VectorXf& f, Eigen::VectorXf& x);

 private:
  int count_;
};

// How one feature moves: angle, x scale, y scale, x shift, y shift.
using SenseIncrement = std::array<float, 5>;

// Belongs to one face. `scale` brings the values to pixels.
class ReshapeSmoother {
 public:
  void smoothContour(Eigen::VectorXf& landmarks, const float* scale);
  void smoothSenses(std::vector<SenseIncrement>& increments, const float* scale);
  void reset();
};

}  // namespace portrait_ed
