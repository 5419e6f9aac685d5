// The calls of geometry/preparation.h over matrices: checks before the bodies over plain points.
#include <algorithm>
#include <cstring>

#include "portrait_ed/geometry/measures.h"
#include "portrait_ed/geometry/point_matrix.h"
#include "tv/check.h"

namespace portrait_ed {
namespace {

void* dataOf(const tv::Mat& matrix, int rows, int cols) {
  const bool fits = matrix.type() == tv::kF32 && matrix.cols == cols && matrix.isContinuous() && !matrix.empty();
  tv::check(fits, tv::kReshape, "landmarks are continuous floats");
  tv::check(matrix.rows >= rows, tv::kReshape, "landmarks are complete");
  return matrix.data;
}

template <typename Combine>
tv::Mat combine(const tv::Mat& a, const tv::Mat& b, Combine value) {
  tv::check(a.rows == b.rows && a.cols == b.cols, tv::kReshape, "a.size() == b.size()");
  tv::Mat out(a.rows, a.cols, tv::kF32);
  for (int y = 0; y < a.rows; ++y) {
    const float *left = a.row<float>(y), *right = b.row<float>(y);
    float* result = out.row<float>(y);
    for (int x = 0; x < a.cols; ++x) result[x] = value(left[x], right[x]);
  }
  return out;
}

}  // namespace

Point2f* pointsOf(tv::Mat& matrix, int rows) { return static_cast<Point2f*>(dataOf(matrix, rows, 2)); }
const Point2f* pointsOf(const tv::Mat& matrix, int rows) { return static_cast<Point2f*>(dataOf(matrix, rows, 2)); }
float* valuesOf(const tv::Mat& matrix, int rows) { return static_cast<float*>(dataOf(matrix, rows, 1)); }

void mirrorLandmarks(tv::Mat& out, const tv::Mat& in) {
  if (in.elementSize() != 4 || in.cols < 1 || in.cols > 2) tv::fail(tv::kReshape, tv::ErrorCode::NotImplemented);
  tv::check(in.rows == kLandmarks || in.rows >= kShelterCount, tv::kReshape, "landmarks.rows >= 199");
  in.copyTo(out);
  if (out.cols == 2) {
    mirrorRows(out.row<Point2f>(), out.rows);
  } else {
    mirrorRows(out.row<float>(), out.rows);
  }
}

int classifyRotation(const tv::Mat& landmarks, int* variant, const float pose[3]) {
  return classifyRotation(pointsOf(landmarks, kLandmarks), variant, pose);
}

double contourClearanceRatio(const tv::Mat& landmarks, FaceMeasures& face) {
  return contourClearanceRatio(pointsOf(landmarks, kLandmarks), face);
}

void extendShelterFlags(tv::Mat& out, const tv::Mat& column, int) {
  const float* values = valuesOf(column, 0);
  tv::check(column.rows <= kShelterCount, tv::kReshape, "column.rows <= 199");
  float extended[kShelterCount] = {};
  std::copy_n(values, column.rows, extended);
  extendShelterFlags(extended);
  out.create(kShelterCount, 1, tv::kF32);
  std::memcpy(out.data, extended, sizeof(extended));
}

void regionShelterRatios(float out[4], const tv::Mat& extended) {
  regionShelterRatios(out, valuesOf(extended, kShelterCount));
}

void applyBorderClearanceFactors(float factors[kFactorCount], const tv::Mat& dense, int width, int height) {
  applyBorderClearanceFactors(factors, pointsOf(dense, kDenseCount), width, height);
}

void computeImageBorderWeights(const tv::Mat& dense, int width, int height, FaceMeasures& face) {
  computeImageBorderWeights(pointsOf(dense, kDenseCount), width, height, face);
}

void gateLevelsByFace(float factors[kFactorCount], const tv::Mat& landmarks, int width, int height,
                      const float pose[3]) {
  gateLevelsByFace(factors, pointsOf(landmarks, kLandmarks), width, height, pose);
}

tv::Mat matSubtract(const tv::Mat& a, const tv::Mat& b) {
  return combine(a, b, [](float x, float y) { return x - y; });
}
tv::Mat matAdd(const tv::Mat& a, const tv::Mat& b) {
  return combine(a, b, [](float x, float y) { return x + y; });
}
tv::Mat matScale(const tv::Mat& a, float factor) {
  return combine(a, a, [factor](float x, float) { return x * factor; });
}

}  // namespace portrait_ed
