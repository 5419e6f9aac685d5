#include "portrait_ed/auto_reshape/face_shapes.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "data/embedded.h"
#include "tv/check.h"

namespace portrait_ed {
namespace {

using namespace face::landmarks;

constexpr int kClosest = FaceShapes::kClosest;

using Square = Eigen::Matrix<float, kClosest, kClosest, Eigen::RowMajor>;

// sum += weight * row * row', of which only the part up to the diagonal is kept.
void AddSquare(Square& sum, const float* row, float weight) {
  for (int i = 0; i < kClosest; ++i) {
    const float factor = weight * row[i];
    float* out = &sum(i, 0);
    for (int j = 0; j <= i; ++j) out[j] += factor * row[j];
  }
}

}  // namespace

FaceShape PointWeights(float jaw_sides, float chin, float features) {
  constexpr int kSide = 12;  // points of the jaw's either end
  FaceShape weights = FaceShape::Constant(kShapeSize, features);
  for (int first : {0, Y(0)}) {
    weights.segment(first, kJaw.count).setConstant(jaw_sides);
    weights.segment(first + kSide, kJaw.count - 2 * kSide).setConstant(chin);
  }
  return weights;
}

FaceShapes::FaceShapes() : mean_(kShapeSize), solver_(kClosest) {
  const EmbeddedBytes file = EmbeddedFile("tables/face_shapes.bin");
  tv::check(file.size == sizeof(float) * kShapeSize * kFaces, tv::kReshape, "face_shapes.bin");
  table_ = reinterpret_cast<const float*>(file.data);
  for (int i = 0; i < kShapeSize; ++i) {
    const float* row = table_ + i * kFaces;
    mean_[i] = static_cast<float>(std::accumulate(row, row + kFaces, 0.0) / kFaces);
  }
}

std::array<int, kClosest> FaceShapes::SelectClosest(const FaceShape& face, const FaceShape& weights) {
  std::array<float, kFaces> distances = {};
  for (int i = 0; i < kShapeSize; ++i) {
    if (weights[i] == 0) continue;
    const float* row = table_ + i * kFaces;
    const float value = face[i], weight = weights[i];
    for (int j = 0; j < kFaces; ++j) distances[j] += weight * (row[j] - value) * (row[j] - value);
  }
  std::array<int, kFaces> order;
  std::iota(order.begin(), order.end(), 0);
  std::partial_sort(order.begin(), order.begin() + kClosest, order.end(),
                    [&](int a, int b) { return distances[a] != distances[b] ? distances[a] < distances[b] : a < b; });
  std::array<int, kClosest> closest;
  std::copy_n(order.begin(), kClosest, closest.begin());
  for (int i = 0; i < kShapeSize; ++i) {
    for (int j = 0; j < kClosest; ++j) closest_(i, j) = table_[i * kFaces + closest[j]];
  }
  return closest;
}

FaceShape FaceShapes::Mix(const FaceShape& weights, const FaceShape& pull, bool slim) {
  Square squares = Square::Zero();
  for (int i = 0; i < kShapeSize; ++i) {
    if (weights[i] != 0) AddSquare(squares, &closest_(i, 0), weights[i]);
  }
  if (slim) {
    Eigen::Matrix<float, 1, kClosest> row;
    for (int i = 0; i < kChin; ++i) {
      row = closest_.row(kJaw2 - i) - closest_.row(i);
      AddSquare(squares, row.data(), kWidthWeight);
    }
    row = closest_.middleRows(Y(kChin - 1), 3).colwise().sum() / 3;
    AddSquare(squares, row.data(), kChinWeight);
  }
  Eigen::VectorXf linear = Eigen::VectorXf::Zero(kClosest);
  for (int i = 0; i < kShapeSize; ++i) linear += pull[i] * closest_.row(i).transpose();
  Eigen::VectorXf shares = Eigen::VectorXf::Constant(kClosest, 1.0f / kClosest);
  solver_.solve(Eigen::MatrixXf(squares.selfadjointView<Eigen::Lower>()), linear, shares);
  return closest_ * shares;
}

}  // namespace portrait_ed
