#include "portrait_ed/auto_reshape/senses.h"

#include <cmath>

#include "tv/check.h"

namespace portrait_ed {
namespace {

Eigen::RowVector2f Centre(PointMatrix& points) {
  const Eigen::RowVector2f centre = points.colwise().mean();
  points.rowwise() -= centre;
  return centre;
}

// The angle by which centred points turn towards others (orthogonal Procrustes in the plane).
float AngleBetween(const PointMatrix& from, const PointMatrix& to) {
  const Eigen::Matrix2f products = from.transpose() * to;
  return std::atan2(products(0, 1) - products(1, 0), products(0, 0) + products(1, 1));
}

void Turn(PointMatrix& points, float angle) {
  const float c = std::cos(angle), s = std::sin(angle);
  points = (points * (Eigen::Matrix2f() << c, s, -s, c).finished()).eval();
}

// How much wider (column 0) or higher (column 1) `to` is; 1 where `from` has no extent.
float Stretch(const PointMatrix& from, const PointMatrix& to, int column) {
  const float extent = from.col(column).squaredNorm();
  return extent > 0 ? from.col(column).dot(to.col(column)) / extent : 1;
}

void Scale(PointMatrix& points, float x, float y, float strength) {
  points.col(0) *= (1 - strength) + strength * x;
  points.col(1) *= (1 - strength) + strength * y;
}

}  // namespace

SenseIncrement estimateSenseIncrement(PointMatrix& source, PointMatrix& target, Eigen::RowVector2f& centre) {
  centre = Centre(source);
  const Eigen::RowVector2f shift = Centre(target) - centre;
  return {AngleBetween(source, target), Stretch(source, target, 0), Stretch(source, target, 1), shift.x(), shift.y()};
}

void applySenseIncrement(PointMatrix& points, const SenseIncrement& increment, const Eigen::RowVector2f& centre,
                         float strength) {
  Turn(points, increment[0]);
  Scale(points, increment[1], increment[2], strength);
  points.rowwise() += centre + Eigen::RowVector2f(increment[3], increment[4]);
}

void transformSenseToward(PointMatrix& source, PointMatrix& target, float strength) {
  tv::check(source.size() == target.size(), tv::kReshape, "pts_src.size() == pts_dst.size()");
  Centre(source);
  const Eigen::RowVector2f centre = Centre(target);
  Turn(source, AngleBetween(source, target));
  Scale(source, Stretch(source, target, 0), Stretch(source, target, 1), strength);
  source.rowwise() += centre;
}

}  // namespace portrait_ed
