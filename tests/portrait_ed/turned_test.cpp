// Faces from the side, and the calls over matrices that the editor makes.
#include <gtest/gtest.h>

#include <random>

#include "face.h"
#include "portrait_ed/geometry/preparation.h"
#include "portrait_ed/points/points.h"

namespace portrait_ed {
namespace {

tv::Mat over(std::vector<Point2f>& points) {
  tv::Mat mat;
  mat.wrap(int(points.size()), 2, tv::kF32, points.data());
  return mat;
}

TEST(TurnedFace, GetsItsClassAndItsPoints) {
  struct Row {
    int face, rotation;
    bool mirror;
    double yaw;
    int sense, reshaped;
  };
  for (const Row& row : {Row{0, 1, false, 0.47, 572, 432},
                         {1, 2, false, 0.78, 410, 275},
                         {2, 3, false, 0.95, 344, 229},
                         {3, 2, true, 0.59, 410, 275}}) {
    SCOPED_TRACE(row.face);
    std::vector<Point2f> points = turnedFace(row.face);
    if (row.mirror) {
      EXPECT_LT(yawRatio(points.data()), 0);
      points = mirrored(points, 512);
    }
    const tv::Mat landmarks = over(points);
    EXPECT_NEAR(yawRatio(points.data()), row.yaw, 0.05);
    const float pose[3] = {};
    int variant;
    ASSERT_EQ(classifyRotation(landmarks, &variant, pose), row.rotation);
    EXPECT_EQ(variant, -1);

    tv::Mat dense, sense, edges = tv::makeEmptyMat32S();
    buildDenseLandmarks(dense, landmarks, row.rotation, variant);
    ASSERT_EQ(dense.rows, kDenseCount);
    buildSensePoints(sense, dense, row.rotation, variant, true, edges, {});
    ASSERT_EQ(sense.rows, row.sense);
    for (int i = 0; i < sense.rows; ++i) {
      EXPECT_TRUE(std::isfinite(sense.row<Point2f>(i)->x) && std::isfinite(sense.row<Point2f>(i)->y)) << i;
    }

    // A reshaped face leaves the ring round it where it was.
    for (int i = 0; i < sense.rows; ++i) *sense.row<Point2f>(i) = {-1, -1};
    buildSensePoints(sense, dense, row.rotation, variant, false, edges, {});
    int written = 0;
    while (written < sense.rows && sense.row<Point2f>(written)->x != -1) ++written;
    EXPECT_EQ(written, row.reshaped);
    tv::Mat small(row.reshaped - 1, 2, tv::kF32);
    EXPECT_THROW(buildSensePoints(small, dense, row.rotation, variant, false, edges, {}), tv::ErrorCode);
  }
}

// At 15 degrees both corners of the mouth are in sight: noise in the points must not keep one of them down.
TEST(TurnedFace, SmilesWithBothHalves) {
  std::mt19937 random(5);
  std::normal_distribution<float> noise(0, 0.3f);
  for (int shot = 0; shot < 100; ++shot) {
    std::vector<Point2f> points = turnedFace(0);
    for (Point2f& point : points) point += {noise(random), noise(random)};
    const PreparedFace face(points);
    const std::vector<Point2f> smiling = face.reshaped("smile_define", 1);
    for (int corner : {kMouthLeft, kMouthRight}) EXPECT_GT(distance(face.dense[corner], smiling[corner]), 1) << shot;
  }
}

// The hidden cheek is drawn round nose and mouth, without knots.
TEST(TurnedFace, KeepsItsContourInOrder) {
  for (int face = 0; face < 3; ++face) {
    const PreparedFace prepared(turnedFace(face));
    for (int i = 1; i < 36; ++i) {
      const Point2f before = prepared.dense[i] - prepared.dense[i - 1],
                    after = prepared.dense[i + 1] - prepared.dense[i];
      EXPECT_GT(double(before.x) * after.x + double(before.y) * after.y, 0) << face << ": " << i;
    }
  }
}

TEST(TurnedFace, EdgesJoinNeighboursOfALine) {
  std::vector<Point2f> points = portrait();
  const tv::Mat landmarks = over(points);
  tv::Mat dense, sense, edges;
  buildDenseLandmarks(dense, landmarks, 0, -1);
  buildSensePoints(sense, dense, 0, -1, true, edges, {});
  // Two eyes, two brows, the outer lips and the ring are closed.
  int closed = 0;
  for (int i = 0; i < edges.rows; ++i) {
    const int32_t* edge = edges.row<int32_t>(i);
    ASSERT_TRUE(edge[0] >= 0 && edge[0] < edge[1] && edge[1] < sense.rows);
    closed += edge[1] - edge[0] > 1;
  }
  EXPECT_EQ(closed, 6);
}

TEST(Matrices, AreRefusedWhenTheyDontFit) {
  std::vector<Point2f> points = portrait();
  points.resize(121);
  tv::Mat dense;
  EXPECT_THROW(buildDenseLandmarks(dense, over(points), 0, -1), tv::ErrorCode);
  EXPECT_THROW(buildDenseLandmarks(dense, tv::Mat(122, 2, tv::kF64), 0, -1), tv::ErrorCode);
  FaceMeasures face;
  EXPECT_THROW(computeImageBorderWeights(over(points), 512, 512, face), tv::ErrorCode);
  EXPECT_THROW(matSubtract(tv::Mat(122, 2, tv::kF32), tv::Mat(121, 2, tv::kF32)), tv::ErrorCode);
}

}  // namespace
}  // namespace portrait_ed
