#include "portrait_ed/geometry/alignment.h"

#include <Eigen/SVD>
#include <cmath>

#include "portrait_ed/geometry/tables.h"
#include "tv/check.h"

namespace portrait_ed {
namespace {

template <typename Visit>
void eachGrouped(Visit visit) {
  for (const auto& group : alignmentGroups) {
    for (int index : group) visit(index);
  }
}

void checkLandmarks(const Eigen::VectorXf& landmarks) {
  tv::check(landmarks.rows() % 2 == 0, tv::kReshape, "landmarks.rows() % 2 == 0");
}

// u = a x - b y + tx, v = b x + a y + ty: the least-squares map of one set of points onto another.
class SimilarityFit {
 public:
  void add(double x, double y, double u, double v, double weight) {
    weight_ += weight;
    x_ += weight * x;
    y_ += weight * y;
    u_ += weight * u;
    v_ += weight * v;
    square_ += weight * (x * x + y * y);
    along_ += weight * (x * u + y * v);
    across_ += weight * (x * v - y * u);
  }
  void solve() {
    const double spread = square_ - (x_ * x_ + y_ * y_) / weight_;
    a = (along_ - (x_ * u_ + y_ * v_) / weight_) / spread;
    b = (across_ - (x_ * v_ - y_ * u_) / weight_) / spread;
    tx = (u_ - a * x_ + b * y_) / weight_;
    ty = (v_ - b * x_ - a * y_) / weight_;
    // Points in one place have no turn and no size.
    tv::check(spread > 1e-12 * square_ && std::isfinite(a + b + tx + ty), tv::kReshape, "points differ");
  }
  double a, b, tx, ty;

 private:
  double weight_ = 0, x_ = 0, y_ = 0, u_ = 0, v_ = 0, square_ = 0, along_ = 0, across_ = 0;
};

}  // namespace

void centerOnGroups(float centre[2], Eigen::VectorXf& landmarks) {
  checkLandmarks(landmarks);
  const Eigen::Index n = landmarks.rows() / 2;
  double x = 0, y = 0, count = 0;
  eachGrouped([&](int i) {
    x += landmarks[i];
    y += landmarks[n + i];
    ++count;
  });
  centre[0] = float(x / count);
  centre[1] = float(y / count);
  landmarks.head(n).array() -= centre[0];
  landmarks.tail(n).array() -= centre[1];
}

float normalizeGroupScale(Eigen::VectorXf& landmarks) {
  checkLandmarks(landmarks);
  const Eigen::Index n = landmarks.rows() / 2;
  double sum = 0;
  eachGrouped([&](int i) { sum += double(landmarks[i]) * landmarks[i] + double(landmarks[n + i]) * landmarks[n + i]; });
  const float size = float(std::sqrt(sum));
  if (size > 0) landmarks /= size;
  return size;
}

void alignRotationToMean(Eigen::Matrix2f& rotation, Eigen::VectorXf& landmarks, const Eigen::VectorXf& mean) {
  checkLandmarks(landmarks);
  tv::check(landmarks.size() == mean.size(), tv::kReshape, "landmarks.size() == mean_marks.size()");
  const Eigen::Index n = landmarks.rows() / 2;
  Eigen::Map<PointMatrix> points(landmarks.data(), n, 2);
  const Eigen::Map<const PointMatrix> target(mean.data(), n, 2);
  const Eigen::Matrix2f product = points.transpose() * target;
  const Eigen::JacobiSVD<Eigen::Matrix2f> svd(product, Eigen::ComputeFullU | Eigen::ComputeFullV);
  rotation = svd.matrixU() * svd.matrixV().transpose();
  for (Eigen::Index i = 0; i < n; ++i) points.row(i) = Eigen::RowVector2f(points.row(i)) * rotation;
}

void fitSimilarityToTarget(Eigen::VectorXf& landmarks, const Eigen::VectorXf& target, Eigen::Matrix2f& matrix,
                           float offset[2]) {
  tv::check(landmarks.rows() == target.rows(), tv::kReshape, "landmarks.rows() == target.rows()");
  checkLandmarks(landmarks);
  const Eigen::Index n = landmarks.rows() / 2;
  SimilarityFit fit;
  eachGrouped([&](int i) { fit.add(landmarks[i], landmarks[n + i], target[i], target[n + i], alignmentWeights[i]); });
  fit.solve();
  matrix << float(fit.a), float(fit.b), float(-fit.b), float(fit.a);
  offset[0] = float(fit.tx);
  offset[1] = float(fit.ty);
  Eigen::Map<PointMatrix> points(landmarks.data(), n, 2);
  const Eigen::RowVector2f shift(offset[0], offset[1]);
  for (Eigen::Index i = 0; i < n; ++i) points.row(i) = Eigen::RowVector2f(points.row(i)) * matrix + shift;
}

void estimateTransform(Eigen::Matrix<float, 3, 2>& transform, const PointMatrix& from, const PointMatrix& to) {
  tv::check(from.rows() == to.rows(), tv::kReshape, "pts1.rows() == pts2.rows()");
  SimilarityFit fit;
  for (Eigen::Index i = 0; i < from.rows(); ++i) fit.add(from(i, 0), from(i, 1), to(i, 0), to(i, 1), 1);
  fit.solve();
  transform << float(fit.a), float(fit.b), float(-fit.b), float(fit.a), float(fit.tx), float(fit.ty);
}

}  // namespace portrait_ed
