// Lays faces onto each other. A face is a vector of all x values, then all y values.
#pragma once

#include <Eigen/Core>

namespace portrait_ed {

using PointMatrix = Eigen::Matrix<float, Eigen::Dynamic, 2>;

// Moves the middle of all alignmentGroups to (0, 0); `centre` is where it was.
void centerOnGroups(float centre[2], Eigen::VectorXf& landmarks);
// Brings the groups' squares to a sum of 1; answers what all values were divided by.
float normalizeGroupScale(Eigen::VectorXf& landmarks);
void alignRotationToMean(Eigen::Matrix2f& rotation, Eigen::VectorXf& landmarks, const Eigen::VectorXf& mean);
// Turn, scale and shift that bring the landmarks nearest to the target by alignmentWeights.
void fitSimilarityToTarget(Eigen::VectorXf& landmarks, const Eigen::VectorXf& target, Eigen::Matrix2f& matrix,
                           float offset[2]);
void estimateTransform(Eigen::Matrix<float, 3, 2>& out, const PointMatrix& from, const PointMatrix& to);

}  // namespace portrait_ed
