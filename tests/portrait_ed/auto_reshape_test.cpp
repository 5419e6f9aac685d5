#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "data/embedded.h"
#include "face.h"
#include "portrait_ed/auto_reshape/models.h"
#include "portrait_ed/auto_reshape/senses.h"
#include "portrait_ed/geometry/tables.h"

namespace portrait_ed {
namespace {

using namespace face::landmarks;

constexpr float kFrontal[3] = {};

tv::Mat Landmarks(const PointMatrix& points) {
  tv::Mat landmarks(kShapeSize, 1, tv::kF32);
  Eigen::Map<PointMatrix>(landmarks.row<float>(), kLandmarks, 2) = points;
  return landmarks;
}

PointMatrix Points(const tv::Mat& landmarks) {
  return Eigen::Map<const PointMatrix>(landmarks.row<float>(), kLandmarks, 2);
}

PointMatrix Portrait() {
  PointMatrix points(kLandmarks, 2);
  for (int i = 0; i < kLandmarks; ++i) points.row(i) << portrait().at(i).x, portrait()[i].y;
  return points;
}

PointMatrix TableFace(int number) {
  const auto* table = reinterpret_cast<const float*>(EmbeddedFile("tables/face_shapes.bin").data);
  PointMatrix face(kLandmarks, 2);
  for (int i = 0; i < kShapeSize; ++i) face.data()[i] = table[i * FaceShapes::kFaces + number];
  return face;
}

float MeanMove(const PointMatrix& offset, int first, int count) {
  return offset.middleRows(first, count).colwise().mean().norm();
}

class AutoReshape : public testing::Test {
 protected:
  PointMatrix Reshape(const PointMatrix& face, std::array<float, 3> pose = {}, bool preview = false) {
    return Points(models_.autoFaceReshape(Landmarks(face), pose.data(), preview, state_)) - face;
  }
  AutoReshapeModels models_;
  AutoReshapeState state_;
};

TEST_F(AutoReshape, TableHoldsFacesInOneFrame) {
  for (int number = 0; number < FaceShapes::kFaces; ++number) {
    const PointMatrix face = TableFace(number);
    Eigen::RowVector2d sum(0, 0);
    double squares = 0;
    for (const auto& group : alignmentGroups) {
      for (int point : group) {
        sum += face.row(point).cast<double>();
        squares += face.row(point).cast<double>().squaredNorm();
      }
    }
    ASSERT_LT(sum.norm(), 1e-5) << number;
    ASSERT_NEAR(squares, 1, 1e-5) << number;
  }
  const FaceShape& mean = models_.meanShape();
  for (int i = 0; i < kChin; ++i) {
    EXPECT_FLOAT_EQ(mean[i], -mean[kJaw2 - i]) << "a lopsided mean tilts every face";
    EXPECT_FLOAT_EQ(mean[Y(i)], mean[Y(kJaw2 - i)]);
  }
}

TEST_F(AutoReshape, FaceOfTheTableIsFoundWhereverItStands) {
  FaceShapes faces;
  const Eigen::Matrix2f turn = Eigen::Rotation2Df(0.5f).toRotationMatrix() * 300;
  for (int number : {0, 77, 1444}) {
    const PointMatrix points = (TableFace(number) * turn).rowwise() + Eigen::RowVector2f(700, 400);
    FaceShape face = Eigen::Map<const FaceShape>(points.data(), kShapeSize);
    float centre[2];
    Eigen::Matrix2f rotation;
    centerOnGroups(centre, face);
    normalizeGroupScale(face);
    alignRotationToMean(rotation, face, faces.mean());
    EXPECT_EQ(faces.SelectClosest(face, PointWeights(1, 1, 1))[0], number);
  }
}

TEST_F(AutoReshape, PortraitGetsAFinerJaw) {
  const PointMatrix offset = Reshape(Portrait());
  EXPECT_NEAR(offset(kChin, 1), -1.9, 0.1);
  EXPECT_NEAR(offset(9, 0), 1.1, 0.1);
  EXPECT_NEAR(offset(27, 0), -1.1, 0.1);
  EXPECT_LT(MeanMove(offset, kEye1.first, kEye1.count), 0.6);
  EXPECT_LT(MeanMove(offset, kEye2.first, kEye2.count), 0.6);
  EXPECT_LT(MeanMove(offset, kOuterLips.first, kOuterLips.count), 0.6);
}

TEST_F(AutoReshape, TurnedFacesMoveLess) {
  const PointMatrix face = Portrait(), full = Reshape(face);
  struct {
    float yaw, pitch, part;
  } const cases[] = {{-28, 0, 1}, {33, 0, 0.5f}, {20, -22.5f, 0.5f}, {40, 0, 0}, {0, 31, 0}, {NAN, 0, 0}};
  for (const auto& [yaw, pitch, part] : cases) {
    const PointMatrix offset = Reshape(face, {0, yaw, pitch});
    EXPECT_LT((offset - part * full).cwiseAbs().maxCoeff(), 1e-3) << yaw << " " << pitch;
  }
}

TEST_F(AutoReshape, EachModelLeavesTheRestAlone) {
  PointMatrix face = TableFace(5) * 400;
  face.col(0).segment(kNose.first, kNose.count) *= 1.4f;  // a wide nose, for something to do
  const PointMatrix thin = Points(models_.autoThinFace(Landmarks(face))) - face;
  EXPECT_GT(thin.topRows(kJaw.count).cwiseAbs().maxCoeff(), 1);
  EXPECT_EQ(thin.bottomRows(kLandmarks - kJaw.count).cwiseAbs().maxCoeff(), 0);
  const PointMatrix senses = Points(models_.autoBeautifySenses(Landmarks(face))) - face;
  EXPECT_EQ(senses.topRows(kJaw.count).cwiseAbs().maxCoeff(), 0);
  EXPECT_GT(senses.bottomRows(kLandmarks - kJaw.count).cwiseAbs().maxCoeff(), 1);
  // From side to side in the face's own frame, which here is nearly the picture's.
  for (int point : {37, 38, 46, 51, 52, 53}) {
    EXPECT_LT(std::abs(senses(point, 0)), 0.05) << point;
    EXPECT_LT(std::abs(Reshape(face)(point, 0)), 0.05) << point;
  }
}

TEST_F(AutoReshape, VideoKeepsWhatItFoundOnTheFrontalFace) {
  const PointMatrix face = Portrait(), other = TableFace(300) * 150;
  Reshape(face, {0, 12, 0}, true);
  EXPECT_EQ(state_.offset.size(), 0) << "too far turned to be kept";
  const PointMatrix found = Reshape(face, {0, 1, 5}, true);
  ASSERT_NE(state_.offset.size(), 0);
  const FaceShape kept = state_.offset;
  EXPECT_LT((Reshape(face * 2, {0, 12, 0}, true) - 2 * found).cwiseAbs().maxCoeff(), 1e-2) << "follows the face";
  EXPECT_LT((Reshape(face, {0, 33, 0}, true) - found / 2).cwiseAbs().maxCoeff(), 1e-3) << "turned further since";
  EXPECT_EQ(Reshape(face, {0, 45, 0}, true), PointMatrix::Zero(kLandmarks, 2)) << "turned away";
  PointMatrix laughing = face;
  laughing.col(1).segment(kLowerLipBottom - 2, 5).array() += 8;
  laughing.col(1).segment(kInnerMouthRight + 1, 3).array() += 8;
  EXPECT_LT((Reshape(laughing, {0, 12, 0}, true) - found).cwiseAbs().maxCoeff(), 0.2) << "keeps its shape";
  AutoReshapeState second;
  const PointMatrix beside = Points(models_.autoFaceReshape(Landmarks(other), kFrontal, true, second)) - other;
  EXPECT_LT((beside - Reshape(other)).cwiseAbs().maxCoeff(), 1e-3) << "a second face has nothing of the first";
  EXPECT_EQ(state_.offset, kept);
}

// Until then each frame is followed half-way.
TEST_F(AutoReshape, VideoTremblesLessThanItsPoints) {
  std::srand(3);
  PointMatrix last = PointMatrix::Zero(kLandmarks, 2), last_still = last;
  float steady = 0, still = 0;
  for (int frame = 0; frame < 8; ++frame) {
    const PointMatrix face = Portrait() + 0.3f * PointMatrix::Random(kLandmarks, 2);
    const PointMatrix offset = Reshape(face, {0, 12, 0}, true), offset_still = Reshape(face, {0, 12, 0});
    if (frame > 0) {
      steady += (offset - last).norm();
      still += (offset_still - last_still).norm();
    }
    last = offset;
    last_still = offset_still;
  }
  EXPECT_LT(steady, 0.7f * still);
}

TEST_F(AutoReshape, RefusesWhatIsNoFace) {
  EXPECT_THROW(models_.autoFaceReshape(tv::Mat(122, 2, tv::kF32), kFrontal, false, state_), tv::ErrorCode);
  EXPECT_THROW(models_.autoFaceReshape(tv::Mat(242, 1, tv::kF32), kFrontal, false, state_), tv::ErrorCode);
  EXPECT_THROW(models_.autoThinFace(tv::Mat(242, 1, tv::kF32)), tv::ErrorCode);
  EXPECT_THROW(models_.autoBeautifySenses(tv::Mat(242, 1, tv::kF32)), tv::ErrorCode);
  EXPECT_EQ(Reshape(PointMatrix::Constant(kLandmarks, 2, 50)), PointMatrix::Zero(kLandmarks, 2)) << "all in one place";
  PointMatrix broken = Portrait();
  broken(60, 1) = NAN;
  const PointMatrix result = Points(models_.autoFaceReshape(Landmarks(broken), kFrontal, false, state_));
  EXPECT_EQ(result.row(kChin), broken.row(kChin));
}

// Both forms: turn and shift in full, size by the feature's strength.
TEST(SenseMoves, FollowATargetByTheirStrength) {
  PointMatrix cross(4, 2);
  cross << -2, 0, 2, 0, 0, -1, 0, 1;
  PointMatrix line(3, 2);
  line << -1, 0, 0, 0, 1, 0;
  const float ten_degrees = std::numbers::pi_v<float> / 18;
  struct {
    PointMatrix source;
    float scale, angle, strength;
    float size_two_steps, size_at_once;
  } const cases[] = {
      {cross, 1, 0, 0.3f, 1, 1},
      {cross, 2, 0, 0.1f, 1.1f, 1.1f},
      {cross, 2, 0, 0.8f, 1.8f, 1.8f},
      {cross, 1, ten_degrees, 0.5f, 0.5f + 0.5f * std::cos(ten_degrees), 1},  // sizes compared before turning
      {line, 2, 0, 0.5f, 1.5f, 1.5f},
  };
  const Eigen::RowVector2f start(10, 20), shift(3, -4);
  for (const auto& test : cases) {
    const Eigen::Matrix2f turn = Eigen::Rotation2Df(test.angle).toRotationMatrix().transpose();
    PointMatrix source = test.source.rowwise() + start;
    PointMatrix target = (test.scale * test.source * turn).rowwise() + (start + shift);
    PointMatrix at_once = source, same_target = target;
    Eigen::RowVector2f centre;
    const SenseIncrement increment = estimateSenseIncrement(source, target, centre);
    applySenseIncrement(source, increment, centre, test.strength);
    transformSenseToward(at_once, same_target, test.strength);
    const PointMatrix turned = test.source * turn;
    const auto expected = [&](float size) -> PointMatrix { return (size * turned).rowwise() + (start + shift); };
    EXPECT_LT((source - expected(test.size_two_steps)).norm(), 1e-4) << test.scale << " " << test.angle;
    EXPECT_LT((at_once - expected(test.size_at_once)).norm(), 1e-4) << test.scale << " " << test.angle;
  }
}

}  // namespace
}  // namespace portrait_ed
