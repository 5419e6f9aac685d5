#include "portrait_ed/geometry/solver.h"

#include "tv/check.h"

namespace portrait_ed {
namespace {

[[noreturn]] void NotThere() { tv::fail(tv::kReshape, tv::ErrorCode::NotImplemented); }

}  // namespace

void SimplexQpSolver::solve(const Eigen::MatrixXf&, const Eigen::VectorXf&, Eigen::VectorXf&) { NotThere(); }
void ReshapeSmoother::smoothContour(Eigen::VectorXf&, const float*) { NotThere(); }
void ReshapeSmoother::smoothSenses(std::vector<SenseIncrement>&, const float*) { NotThere(); }
void ReshapeSmoother::reset() {}

}  // namespace portrait_ed
