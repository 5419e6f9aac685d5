#include "portrait_ed/geometry/solver.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "tv/check.h"

namespace portrait_ed {
namespace {

// Faces need some 60 passes.
constexpr int kMaxPasses = 10000;
constexpr double kTolerance = 1e-5;

// What moving mass along a way gains: `slope` its steepness, `bend` its curvature, both for the whole mass.
struct Move {
  double gain = std::numeric_limits<double>::lowest();
  double share = 0;  // of the mass
  int from = -1;

  void offer(int source, double slope, double bend) {
    if (!(bend > 0)) return;
    const double offered = slope < bend ? slope * slope / bend : slope - bend / 2;
    if (offered > gain) *this = {offered, std::min(slope / bend, 1.0), source};
  }
};
constexpr int kSlack = -2;

}  // namespace

SimplexQpSolver::SimplexQpSolver(int n) : count_(n), hessian_(size_t(n) * n), linear_(n), solution_(n), gradient_(n) {}

void SimplexQpSolver::addColumn(int column, double amount) {
  const double* values = &hessian_[size_t(column) * count_];
  for (int i = 0; i < count_; ++i) gradient_[i] += amount * values[i];
}

void SimplexQpSolver::start(const float* g, const float* f, const float* x) {
  std::copy_n(g, hessian_.size(), hessian_.begin());
  std::copy_n(f, count_, linear_.begin());
  std::copy_n(x, count_, solution_.begin());
  gradient_ = linear_;
  slack_ = 1;
  for (int i = 0; i < count_; ++i) {
    slack_ -= solution_[i];
    if (solution_[i] > 0) addColumn(i, solution_[i]);
  }
}

bool SimplexQpSolver::step(double objective) {
  const int to = int(std::min_element(gradient_.begin(), gradient_.end()) - gradient_.begin());
  const double steepest = gradient_[to];
  const bool to_slack = steepest > 0;
  double gap = to_slack ? 0 : -steepest;
  for (int i = 0; i < count_; ++i) gap += solution_[i] * gradient_[i];
  if (!(gap > 0 && gap > std::abs(objective) * kTolerance)) return false;

  Move best;
  const double* column = &hessian_[size_t(to) * count_];
  for (int i = 0; i < count_; ++i) {
    const double mass = solution_[i], bend = hessian_[size_t(i) * count_ + i];
    if (!(mass > 0) || (!to_slack && i == to)) continue;
    if (to_slack) {
      best.offer(i, mass * gradient_[i], mass * mass * bend);
    } else {
      best.offer(i, mass * (gradient_[i] - steepest), mass * mass * (bend + column[to] - 2 * column[i]));
    }
  }
  if (!to_slack && slack_ > 0) best.offer(kSlack, -slack_ * steepest, slack_ * slack_ * column[to]);
  if (best.from == -1) return false;

  const double moved = best.share * (best.from == kSlack ? slack_ : solution_[best.from]);
  if (best.from == kSlack) {
    slack_ -= moved;
  } else {
    solution_[best.from] -= moved;
    addColumn(best.from, -moved);
  }
  if (to_slack) {
    slack_ += moved;
  } else {
    solution_[to] += moved;
    addColumn(to, moved);
  }
  return moved > 0;
}

void SimplexQpSolver::solve(const Eigen::MatrixXf& g, const Eigen::VectorXf& f, Eigen::VectorXf& x) {
  tv::check(g.rows() == count_ && g.cols() == count_ && f.size() == count_ && x.size() == count_, tv::kReshape,
            "the problem has the solver's size");
  start(g.data(), f.data(), x.data());
  for (int pass = 0; pass < kMaxPasses; ++pass) {
    double objective = 0, dual = 0;
    for (int i = 0; i < count_; ++i) {
      objective += solution_[i] * (linear_[i] + gradient_[i]) / 2;
      dual += solution_[i] * (linear_[i] - gradient_[i]) / 2;
    }
    dual += std::min(*std::min_element(gradient_.begin(), gradient_.end()), 0.0);
    if (!std::isfinite(objective) || !std::isfinite(dual)) break;
    if (pass > 0 && objective - dual <= std::abs(objective) * kTolerance) break;
    if (!step(objective)) break;
  }
  const bool finite =
      std::all_of(solution_.begin(), solution_.end(), [](double value) { return std::isfinite(value); });
  for (int i = 0; i < count_; ++i) x[i] = finite ? float(solution_[i]) : 1.0f / count_;
}

}  // namespace portrait_ed
