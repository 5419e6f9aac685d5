#include "portrait_ed/auto_reshape/models.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "portrait_ed/auto_reshape/senses.h"
#include "portrait_ed/geometry/alignment.h"
#include "portrait_ed/geometry/tables.h"
#include "tv/check.h"

namespace portrait_ed {
namespace {

using namespace face::landmarks;

constexpr float kYawFull = 28, kYawLimit = 38, kPitchFull = 15, kPitchLimit = 30;  // degrees
constexpr float kFrontalYaw = 2, kFrontalPitch = 10;
constexpr float kMostOffset = 0.04f;  // norm; the face's own is about 1

// Brows, eyes, nose and mouth: the points of each, and how much of another face's size it takes over.
struct Sense {
  std::span<const int> points;
  float strength;
};
constexpr Sense kSenses[] = {{alignmentGroups[2], 0.8f}, {alignmentGroups[3], 0.8f}, {alignmentGroups[4], 0.1f},
                             {alignmentGroups[5], 0.1f}, {alignmentGroups[6], 0.6f}, {alignmentGroups[7], 0.3f}};

// A face in the frame of the table, and the way back.
struct NormalFace {
  FaceShape shape;
  float scale;  // pixels
  Eigen::Matrix2f turn;
};

NormalFace Normalise(const tv::Mat& landmarks, const FaceShape& mean) {
  tv::check(landmarks.rows == kShapeSize, tv::kReshape, "landmarks.rows() == landmark_database.rows()");
  tv::check(landmarks.isContinuous(), tv::kReshape, "m.isContinuous()");
  NormalFace face;
  face.shape = Eigen::Map<const FaceShape>(landmarks.row<float>(), landmarks.rows);
  float centre[2];
  centerOnGroups(centre, face.shape);
  face.scale = normalizeGroupScale(face.shape);
  alignRotationToMean(face.turn, face.shape, mean);
  return face;
}

// `landmarks` moved by an offset in the frame of the table.
tv::Mat Move(const tv::Mat& landmarks, const NormalFace& face, const FaceShape& offset) {
  tv::Mat moved = tv::cloneAsFloatMat(landmarks);
  const Eigen::Map<const PointMatrix> points(offset.data(), kLandmarks, 2);
  Eigen::Map<PointMatrix>(moved.row<float>(), kLandmarks, 2) += face.scale * points * face.turn.transpose();
  return moved;
}

void CapOffset(FaceShape& offset) {
  while (offset.norm() > kMostOffset) offset *= 0.95f;
}

// The mean over 2 * reach + 1 neighbours. Towards the jaw's ends there are fewer, but the divisor stays: they move
// less.
void SmoothRow(float* jaw, int reach) {
  const Eigen::Matrix<float, kJaw.count, 1> before = Eigen::Map<Eigen::VectorXf>(jaw, kJaw.count);
  for (int i = 0; i < kJaw.count; ++i) {
    const int near = std::min({reach, i, kJaw2 - i});
    jaw[i] = before.segment(i - near, 2 * near + 1).sum() / static_cast<float>(2 * reach + 1);
  }
}

void smoothContourOffsets(FaceShape& offset) {
  SmoothRow(&offset[0], 5);
  SmoothRow(&offset[Y(0)], 3);
}

// Leaves only the jaw moving, in one smooth line that fades at both ends.
void FinishJaw(FaceShape& offset) {
  for (int first : {0, Y(0)}) offset.segment(first + kJaw.end(), kLandmarks - kJaw.count).setZero();
  smoothContourOffsets(offset);
  smoothContourOffsets(offset);
  constexpr float kTaper[] = {0.2f, 0.5f, 0.8f};
  for (int i = 0; i < 3; ++i) {
    for (int point : {i, kJaw2 - i}) {
      offset[point] *= kTaper[i];
      offset[Y(point)] *= kTaper[i];
    }
  }
}

// What draws a mix towards `face`, with its chin as far below the nose as the brows are above it.
FaceShape JawPull(const FaceShape& face, const FaceShape& weights) {
  const float brows = face.segment(Y(kBrow1.first), kBrow1.count + kBrow2.count).mean();
  const float nose = (face[Y(kNostril1)] + face[Y(kNostril2)] + face[Y(kNoseBase)]) / 3;
  FaceShape pull = weights.cwiseProduct(face);
  pull.segment(Y(kChin - 1), 3).array() += FaceShapes::kChinWeight * (2 * nose - brows) / 3;
  return pull;
}

// For the fit of brows, eyes, nose and mouth: the jaw's sides and the brows' outer ends hold on.
FaceShape SenseWeights(float pupils) {
  FaceShape weights = PointWeights(5, 1, 1);
  for (int point : {kEye1Middle, kEye2Middle, kPupil1, kPupil2}) weights[point] = weights[Y(point)] = pupils;
  for (int point : {37, 38, 46, 52, 53}) weights[point] = 5;
  return weights;
}

// They stay where they are from side to side, or a brow would grow out of the face.
void HoldBrowEnds(FaceShape& offset) {
  for (int point : {37, 38, 46, 51, 52, 53}) offset[point] = 0;
}

PointMatrix PointsOf(const FaceShape& face, const Sense& sense) {
  PointMatrix points(sense.points.size(), 2);
  for (size_t i = 0; i < sense.points.size(); ++i) points.row(i) << face[sense.points[i]], face[Y(sense.points[i])];
  return points;
}

void SetPoints(FaceShape& face, const Sense& sense, const PointMatrix& points) {
  for (size_t i = 0; i < sense.points.size(); ++i) {
    face[sense.points[i]] = points(i, 0);
    face[Y(sense.points[i])] = points(i, 1);
  }
}

// The way from `face` to the mix that is most like it.
FaceShape OffsetToMix(FaceShapes& faces, const FaceShape& face, const FaceShape& weights) {
  FaceShape offset = faces.Mix(weights, -weights.cwiseProduct(face), false) - face;
  CapOffset(offset);
  return offset;
}

// `smoother` may be null, here and below.
FaceShape JawOffset(FaceShapes& faces, const NormalFace& face, ReshapeSmoother* smoother) {
  const FaceShape weights = PointWeights(10, 1, 3);
  // With this sign every face of the table is pushed away. The best mix is none at all, and the jaw shrinks evenly.
  FaceShape offset = faces.Mix(weights, JawPull(face.shape, weights), true) - face.shape;
  CapOffset(offset);
  if (smoother) smoother->smoothContour(offset, &face.scale);
  FinishJaw(offset);
  return offset;
}

FaceShape SensesOffset(FaceShapes& faces, const NormalFace& face, ReshapeSmoother* smoother) {
  const FaceShape target = face.shape + OffsetToMix(faces, face.shape, SenseWeights(0));
  std::vector<PointMatrix> points;
  std::vector<Eigen::RowVector2f> centres(std::size(kSenses));
  std::vector<SenseIncrement> increments;
  for (size_t i = 0; i < std::size(kSenses); ++i) {
    points.push_back(PointsOf(face.shape, kSenses[i]));
    PointMatrix wanted = PointsOf(target, kSenses[i]);
    increments.push_back(estimateSenseIncrement(points[i], wanted, centres[i]));
  }
  if (smoother) smoother->smoothSenses(increments, &face.scale);
  FaceShape moved = face.shape;
  for (size_t i = 0; i < std::size(kSenses); ++i) {
    applySenseIncrement(points[i], increments[i], centres[i], kSenses[i].strength);
    SetPoints(moved, kSenses[i], points[i]);
  }
  moved -= face.shape;
  HoldBrowEnds(moved);
  return moved;
}

float PoseFade(float yaw, float pitch) {
  const float turned = (kYawLimit - yaw) / (kYawLimit - kYawFull);
  const float tilted = std::clamp((kPitchLimit - pitch) / (kPitchLimit - kPitchFull), 0.0f, 1.0f);
  return std::min({turned, tilted * tilted * (3 - 2 * tilted), 1.0f});
}

// Not so when a point is no number.
bool IsFace(const NormalFace& face) { return face.shape.allFinite(); }

}  // namespace

tv::Mat AutoReshapeModels::autoFaceReshape(const tv::Mat& landmarks, const float pose[3], bool preview,
                                           AutoReshapeState& state) {
  tv::check(landmarks.cols == 1, tv::kReshape, "landmarks.cols == 1");
  tv::check(landmarks.rows == kShapeSize, tv::kReshape, "landmarks.rows == _landmark_database.rows()");
  const float yaw = std::abs(pose[1]), pitch = std::abs(pose[2]);
  const bool known = preview && state.offset.size() != 0;
  ReshapeSmoother* smoother = preview && !known ? &state.smoother : nullptr;
  if (!(yaw <= kYawLimit && pitch <= kPitchLimit)) {
    if (smoother) smoother->reset();
    return tv::cloneAsFloatMat(landmarks);
  }
  const NormalFace face = Normalise(landmarks, meanShape());
  if (!IsFace(face)) return tv::cloneAsFloatMat(landmarks);
  FaceShape offset;
  if (known) {
    offset = state.offset;
  } else {
    faces_.SelectClosest(face.shape, PointWeights(1, 1, 1));
    offset = JawOffset(faces_, face, smoother) + SensesOffset(faces_, face, smoother);
    if (preview && yaw < kFrontalYaw && pitch < kFrontalPitch) state.offset = offset;
  }
  return Move(landmarks, face, PoseFade(yaw, pitch) * offset);
}

tv::Mat AutoReshapeModels::autoThinFace(const tv::Mat& landmarks) {
  tv::check(landmarks.cols == 1, tv::kReshape, "landmarks.cols == 1");
  const NormalFace face = Normalise(landmarks, meanShape());
  if (!IsFace(face)) return tv::cloneAsFloatMat(landmarks);
  faces_.SelectClosest(face.shape, PointWeights(25, 0, 1));
  const FaceShape weights = PointWeights(10, 1, 3);
  FaceShape offset = faces_.Mix(weights, -JawPull(face.shape, weights), true) - face.shape;
  FinishJaw(offset);
  return Move(landmarks, face, offset);
}

tv::Mat AutoReshapeModels::autoBeautifySenses(const tv::Mat& landmarks) {
  const NormalFace face = Normalise(landmarks, meanShape());
  if (!IsFace(face)) return tv::cloneAsFloatMat(landmarks);
  faces_.SelectClosest(face.shape, PointWeights(1, 0, 25));
  const FaceShape target = face.shape + OffsetToMix(faces_, face.shape, SenseWeights(1));
  FaceShape moved = face.shape;
  for (const Sense& sense : kSenses) {
    PointMatrix from = PointsOf(face.shape, sense), to = PointsOf(target, sense);
    transformSenseToward(from, to, sense.strength);
    SetPoints(moved, sense, from);
  }
  moved -= face.shape;
  HoldBrowEnds(moved);
  return Move(landmarks, face, moved);
}

}  // namespace portrait_ed
