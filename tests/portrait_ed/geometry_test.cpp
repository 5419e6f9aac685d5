// Gates, curves, alignment, solver and smoothers.
#include <gtest/gtest.h>

#include "face.h"
#include "portrait_ed/geometry/alignment.h"
#include "portrait_ed/geometry/solver.h"
#include "portrait_ed/spline/curve.h"

namespace portrait_ed {
namespace {

constexpr float kLeast = std::numeric_limits<float>::epsilon();

struct Gates {
  float of[kFactorCount];
  Gates(const std::vector<Point2f>& landmarks, float pitch, float sign = 1, int size = 512) {
    std::fill(std::begin(of), std::end(of), sign);
    const float pose[3] = {0, 0, pitch};
    gateLevelsByFace(of, landmarks.data(), size, size, pose);
  }
};

TEST(Gates, FollowPitch) {
  struct Row {
    float pitch, sign;
    Factor factor;
    float gate;
  };
  for (const Row& row : {Row{0, 1, kFaceShrink, 1},
                         {20, 1, kFaceShrink, 1},
                         {-20, 1, kFaceShrink, 1},
                         {27, 1, kFaceShrink, 0},
                         {-27, 1, kFaceShrink, 0},
                         {27, -1, kFaceShrink, 0},
                         {27, 1, kAutoFaceReshape, 1},
                         {27, 1, kCheekSlender, 0.8087f},
                         {20, -1, kCheekSlender, 0.6238f},
                         {27, -1, kCheekSlender, 0},
                         {35, 1, kChinAdjustment, 0},
                         {27, 1, kLipPlump, 0},
                         {15, 1, kEyeEnlarge, 1}}) {
    EXPECT_NEAR(Gates(portrait(), row.pitch, row.sign).of[row.factor], row.gate, 1e-3)
        << row.factor << " at " << row.pitch;
  }
}

TEST(Gates, CloseOutsideThePictureAndNearTheNose) {
  // Half outside, over each edge; wholly, beyond a corner.
  for (const Point2f shift : {Point2f{-220, 0}, {290, 0}, {0, -130}, {0, 380}, {-700, -700}}) {
    std::vector<Point2f> face = portrait();
    for (Point2f& point : face) point += shift;
    const Gates gates(face, 0);
    for (int i = 0; i < kFactorCount; ++i) EXPECT_EQ(gates.of[i], i == kAutoFaceReshape ? 1 : 0) << i;
  }
  std::vector<Point2f> face = portrait();
  for (int i = kMouthLeft; i < kInnerLips.end(); ++i) face[i] += (face[kNoseBase] - face[kUpperLipTop]) * 0.95f;
  const Gates gates(face, 0);
  EXPECT_LT(gates.of[kNoseAugment], 0.5f);
  EXPECT_EQ(gates.of[kLipPlump], 0);
  EXPECT_EQ(gates.of[kNoseLengthen], 1);

  face = portrait();
  EXPECT_EQ(Gates(face, 0).of[kLipPlump], 1);
  face[kLowerLipBottom] = lerpPoint(face[kUpperLipTop], face[kLowerLipBottom], 0.3f);  // thin lips
  EXPECT_EQ(Gates(face, 0).of[kLipPlump], 0);
}

TEST(Measures, LookingDownAndBorders) {
  std::vector<Point2f> face = portrait();
  const float level[3] = {0, 0, 0}, held_low[3] = {0, 0, -23};
  int variant;
  const double unit = meanBridgeSegmentLength(face.data());
  const Point2f up = unitVector(face[kLowerLipBottom] - face[kChin]);
  for (const auto& [gap, pose, expected] :
       {std::tuple{0.3, level, 0}, {0.5, level, -1}, {0.5, held_low, 0}, {0.7, held_low, -1}}) {
    face[kLowerLipBottom] = face[kChin] + up * float(gap * unit);
    EXPECT_EQ(classifyRotation(face.data(), &variant, pose), 0);
    EXPECT_EQ(variant, expected) << gap;
  }

  // Two faces of one picture keep their own measures.
  const PreparedFace whole(portrait());
  std::vector<Point2f> moved = portrait();
  for (Point2f& point : moved) point.x -= 175;
  const PreparedFace cut(moved);
  EXPECT_EQ(whole.measures.imageBorderWeights[kJaw1], 1);
  EXPECT_EQ(cut.measures.imageBorderWeights[kJaw1], 0);
  EXPECT_EQ(cut.measures.imageBorderWeights[kJaw2], 1);
  float factors[kFactorCount];
  std::fill(std::begin(factors), std::end(factors), 1.0f);
  applyBorderClearanceFactors(factors, cut.dense.data(), 512, 512);
  EXPECT_EQ(factors[kCheekSlender], 0);
  EXPECT_EQ(factors[kNoseSlender], 1);

  // A chin near the lower edge, however large the face is.
  for (const float size : {512.0f, 3072.0f}) {
    std::vector<Point2f> low = portrait();
    for (Point2f& point : low) point = (point + Point2f{0, 507 - portrait()[kChin].y}) * (size / 512);
    std::fill(std::begin(factors), std::end(factors), 1.0f);
    applyBorderClearanceFactors(factors, PreparedFace(low, size).dense.data(), int(size), int(size));
    EXPECT_EQ(factors[kAutoFaceReshape], 0) << size;
  }
}

// Something before the nose, the chin, the mouth; or before all, which takes the cheeks, too.
TEST(Measures, CoveredRegionsCountForThemselves) {
  const face::landmarks::Run regions[] = {kNose, {kChin - 4, 9}, {kMouthLeft, 20}, {0, kLandmarks}};
  for (int region = 0; region < 4; ++region) {
    float covered[kShelterCount] = {}, ratios[4];
    std::fill_n(covered + regions[region].first, regions[region].count, 1.0f);
    extendShelterFlags(covered);
    regionShelterRatios(ratios, covered);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(ratios[i] > 0.8f, i == region || region == 3) << region << " " << i;
  }
}

TEST(Curve, PassesThroughItsPointsAndEqualsTheWholeNet) {
  const float points[] = {0, 0, 3, 1, 4, -2, 7, 5, 9, 2};
  const BSplineCurve curve = BSplineCurve::interpolateCubic(points, 10, 2);
  const CurveThrough<2> fast(points, 5);
  for (int i = 0; i <= 64; ++i) {
    const float u = i / 64.0f;
    float point[2];
    fast.evaluate(u, point);
    const std::vector<float> slow = curve.evaluate(u).result();
    for (int axis = 0; axis < 2; ++axis) {
      EXPECT_NEAR(point[axis], slow[axis], 1e-4) << u;
      if (i % 16 == 0) {
        EXPECT_NEAR(point[axis], points[i / 8 + axis], 1e-5) << u;
      }
    }
  }
  EXPECT_EQ(curve.evaluate(0.3f).nPoints, 10u);
  EXPECT_EQ(curve.evaluate(1.000005f).result(), (std::vector<float>{9, 2}));
  DeBoorResult result;
  EXPECT_EQ(bsplineEvaluate(curve, 1.001f, result), kBSplineUndefinedHere);
  EXPECT_EQ(result.points, nullptr);
  BSplineCurve none;
  EXPECT_EQ(bsplineInterpolateCubic(points, 1, 2, none), kBSplineTooFewPoints);
  EXPECT_THROW(BSplineCurve::interpolateCubic(points, 9, 2), std::runtime_error);
}

Eigen::VectorXf vectorOf(const std::vector<Point2f>& points) {
  Eigen::VectorXf vector(2 * points.size());
  for (size_t i = 0; i < points.size(); ++i) {
    vector[i] = points[i].x;
    vector[points.size() + i] = points[i].y;
  }
  return vector;
}

TEST(Alignment, FindsTurnScaleAndShift) {
  std::vector<Point2f> face = portrait(), target;
  face.resize(kLandmarks);
  for (Point2f p : face) target.push_back({0.6f * p.x - 0.8f * p.y + 10, 0.8f * p.x + 0.6f * p.y + 5});
  target[kEye1Middle] = {-500, 900};  // an eye's middle pulls at nothing
  const Eigen::VectorXf goal = vectorOf(target);
  Eigen::VectorXf landmarks = vectorOf(face);
  Eigen::Matrix2f matrix;
  float offset[2];
  fitSimilarityToTarget(landmarks, goal, matrix, offset);
  EXPECT_NEAR(matrix(0, 0), 0.6, 1e-4);
  EXPECT_NEAR(matrix(0, 1), 0.8, 1e-4);
  EXPECT_NEAR(offset[0], 10, 0.02);
  EXPECT_NEAR(offset[1], 5, 0.02);
  EXPECT_NEAR(landmarks[5], goal[5], 0.02);

  Eigen::VectorXf mean = vectorOf(face), turned = goal;
  turned[kEye1Middle] = 0.6f * face[kEye1Middle].x - 0.8f * face[kEye1Middle].y + 10;
  turned[kLandmarks + kEye1Middle] = 0.8f * face[kEye1Middle].x + 0.6f * face[kEye1Middle].y + 5;
  float centre[2];
  for (Eigen::VectorXf* shape : {&mean, &turned}) {
    centerOnGroups(centre, *shape);
    normalizeGroupScale(*shape);
  }
  alignRotationToMean(matrix, turned, mean);
  EXPECT_LT((turned - mean).cwiseAbs().maxCoeff(), 1e-5);

  PointMatrix from(3, 2), to(3, 2);
  from << 0, 0, 1, 0, 0, 1;
  to << 4, 5, 4, 7, 2, 5;
  Eigen::Matrix<float, 3, 2> transform;
  estimateTransform(transform, from, to);
  EXPECT_LT((from * transform.topRows(2) + transform.row(2).replicate(3, 1) - to).cwiseAbs().maxCoeff(), 1e-5);

  landmarks.setConstant(7);
  EXPECT_THROW(fitSimilarityToTarget(landmarks, goal, matrix, offset), tv::ErrorCode);
  Eigen::VectorXf odd(243);
  EXPECT_THROW(centerOnGroups(centre, odd), tv::ErrorCode);
}

double objective(const Eigen::MatrixXd& g, const Eigen::VectorXd& f, const Eigen::VectorXd& x) {
  return 0.5 * x.dot(g * x) + f.dot(x);
}

// Nearest point whose values are not below 0 and sum to at most 1.
Eigen::VectorXd project(Eigen::VectorXd x) {
  if (x.cwiseMax(0).sum() <= 1) return x.cwiseMax(0);
  double low = x.minCoeff() - 1, high = x.maxCoeff();
  for (int i = 0; i < 60; ++i) {
    const double middle = (low + high) / 2;
    ((x.array() - middle).cwiseMax(0).sum() > 1 ? low : high) = middle;
  }
  return (x.array() - high).cwiseMax(0);
}

TEST(Solver, FindsTheBestMixture) {
  constexpr int n = 50;
  SimplexQpSolver solver(n);
  Eigen::VectorXf x = Eigen::VectorXf::Constant(n, 1.0f / n), f = -Eigen::VectorXf::Unit(n, 0);
  Eigen::MatrixXf g = Eigen::MatrixXf::Identity(n, n);
  solver.solve(g, f, x);
  EXPECT_NEAR(x[0], 1, 1e-3);
  EXPECT_NEAR(objective(g.cast<double>(), f.cast<double>(), x.cast<double>()), -0.5, 1e-4);

  std::srand(7);
  for (int problem = 0; problem < 50; ++problem) {
    const Eigen::MatrixXf shapes = Eigen::MatrixXf::Random(n + 30, n);
    g = shapes.transpose() * shapes / n;
    f = Eigen::VectorXf::Random(n);
    x.setConstant(1.0f / n);
    solver.solve(g, f, x);
    EXPECT_GE(x.minCoeff(), 0);
    EXPECT_LE(x.sum(), 1 + 1e-5);
    const Eigen::MatrixXd gd = g.cast<double>();
    const Eigen::VectorXd fd = f.cast<double>();
    const double step = 1 / gd.norm();
    Eigen::VectorXd reference = Eigen::VectorXd::Constant(n, 1.0 / n);
    for (int i = 0; i < 3000; ++i) reference = project(reference - step * (gd * reference + fd));
    EXPECT_NEAR(objective(gd, fd, x.cast<double>()), objective(gd, fd, reference), 1e-4) << problem;
  }

  f[3] = NAN;
  x.setConstant(1.0f / n);
  solver.solve(g, f, x);
  for (float value : x) EXPECT_FLOAT_EQ(value, 1.0f / n);
}

TEST(Smoothers, FollowSmallStepsAndRestartAfterJumps) {
  std::vector<Point2f> points = portrait();
  points.resize(kLandmarks);
  tv::Mat frame;
  frame.wrap(kLandmarks, 2, tv::kF32, points.data());
  LandmarkSmoother smoother;
  EXPECT_FALSE(smoother.update(frame));
  const Point2f eye = points[kEye1Top];
  points[kEye1Top].x += 1;
  ASSERT_TRUE(smoother.update(frame));
  EXPECT_NEAR(smoother.smoothed.row<Point2f>(kEye1Top)->x, eye.x + 0.9f, 1e-3);
  points[kEye1Top].x = NAN;
  EXPECT_FALSE(smoother.update(frame));
  points[kEye1Top].x = eye.x;
  EXPECT_TRUE(smoother.update(frame));  // the bad frame is forgotten
  for (Point2f& point : points) point.x += 50;
  EXPECT_FALSE(smoother.update(frame));
  for (Point2f& point : points) point.x += 5;
  ASSERT_TRUE(smoother.update(frame));  // all of it, the nose, too
  for (int i : {kChin, kNoseTip}) EXPECT_NEAR(smoother.smoothed.row<Point2f>(i)->x, points[i].x - 0.5f, 1e-3);
  EXPECT_FALSE(smoother.update(tv::Mat(121, 2, tv::kF32)));

  ReshapeSmoother reshape;
  const float scale = 2;
  Eigen::VectorXf contour = Eigen::VectorXf::Zero(244);
  reshape.smoothContour(contour, &scale);
  contour[3] = 5;
  reshape.smoothContour(contour, &scale);
  EXPECT_FLOAT_EQ(contour[3], 0.75f);  // 1.5 in pixels
  std::vector<SenseIncrement> senses(6, SenseIncrement{});
  reshape.smoothSenses(senses, &scale);
  senses[2][0] = 1;
  reshape.smoothSenses(senses, &scale);
  EXPECT_FLOAT_EQ(senses[2][0], 0.025f);
  senses.pop_back();
  EXPECT_THROW(reshape.smoothSenses(senses, &scale), tv::ErrorCode);
}

TEST(CosineRamps, AreContinuousAndNeedTwoThresholds) {
  for (const auto& [x, fall, rise] :
       {std::tuple{0.6, 1.0, 0.0}, {0.7, 1.0, 0.0}, {0.775, 0.7071, 0.7071}, {0.85, 0.0, 1.0}, {0.9, 0.0, 1.0}}) {
    double falling = x, rising = x;
    cosineFalloff(falling, 0.85, 0.7);
    cosineRise(rising, 0.85, 0.7);
    EXPECT_NEAR(falling, fall, 1e-4);
    EXPECT_NEAR(rising, rise, 1e-4);
  }
  double x = 0.5;
  EXPECT_THROW(cosineRise(x, kLeast, kLeast), tv::ErrorCode);
  EXPECT_EQ(x, 0.5);
}

}  // namespace
}  // namespace portrait_ed
