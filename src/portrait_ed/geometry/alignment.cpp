#include "portrait_ed/geometry/alignment.h"

#include "tv/check.h"

namespace portrait_ed {
namespace {

[[noreturn]] void NotThere() { tv::fail(tv::kReshape, tv::ErrorCode::NotImplemented); }

}  // namespace

void centerOnGroups(float[2], Eigen::VectorXf&) { NotThere(); }
float normalizeGroupScale(Eigen::VectorXf&) { NotThere(); }
void alignRotationToMean(Eigen::Matrix2f&, Eigen::VectorXf&, const Eigen::VectorXf&) { NotThere(); }
void fitSimilarityToTarget(Eigen::VectorXf&, const Eigen::VectorXf&, Eigen::Matrix2f&, float[2]) { NotThere(); }
void estimateTransform(Eigen::Matrix<float, 3, 2>&, const PointMatrix&, const PointMatrix&) { NotThere(); }

}  // namespace portrait_ed
