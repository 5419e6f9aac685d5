// The mixture of known faces that comes nearest to a face, and what steadies the answer over the frames of a video.
#pragma once

#include <Eigen/Core>
#include <array>
#include <vector>

#include "face/landmarks.h"

namespace portrait_ed {

// Minimises x'Gx / 2 + f'x for x >= 0 whose sum is at most 1.
class SimplexQpSolver {
 public:
  explicit SimplexQpSolver(int n);
  // `x` holds the start and becomes the answer.
  void solve(const Eigen::MatrixXf& g, const Eigen::VectorXf& f, Eigen::VectorXf& x);

 private:
  void start(const float* g, const float* f, const float* x);
  bool step(double objective);  // false: nothing moved
  void addColumn(int column, double amount);

  int count_;
  std::vector<double> hessian_;  // column after column
  std::vector<double> linear_, solution_, gradient_;
  double slack_ = 1;  // what the solution leaves of 1
};

// How one feature moves: angle, x scale, y scale, x shift, y shift.
using SenseIncrement = std::array<float, 5>;

// Belongs to one face. `scale` brings the values to pixels. The first call after a reset only remembers the values;
// from then on each follows its measurement half-way, but no faster than a limit.
class ReshapeSmoother {
 public:
  // The jaw alone.
  void smoothContour(Eigen::VectorXf& landmarks, const float* scale);
  void smoothSenses(std::vector<SenseIncrement>& increments, const float* scale);
  void reset() { contour_fresh_ = senses_fresh_ = true; }

 private:
  bool contour_fresh_ = true, senses_fresh_ = true;
  std::array<std::array<double, 2>, face::landmarks::kJaw.count> contour_ = {};
  std::array<std::array<double, 5>, 6> senses_ = {};
};

}  // namespace portrait_ed
