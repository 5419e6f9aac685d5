// Faces from the side, and the calls over matrices that the editor makes.
#include <gtest/gtest.h>

#include <random>

#include "face.h"
#include "portrait_ed/geometry/preparation.h"
#include "portrait_ed/points/points.h"

namespace portrait_ed {
namespace {

// The matrix points into the vector and owns nothing. The vector must outlive it and must not be
// resized while it's in use.
tv::Mat over(std::vector<Point2f>& points) {
  tv::Mat mat;
  mat.wrap(int(points.size()), 2, tv::kF32, points.data());
  return mat;
}

TEST(TurnedFace, GetsItsClassAndItsPoints) {
  // sense counts the points with the ring round the face, reshaped those without it: 572 - 432 =
  // 140 ring points for the first row. The ratio given as yaw grows as the head turns, and the
  // rotation class goes up with it.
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
    // A head turned the other way has a negative ratio. The classes are tested for one direction,
    // so the points are first mirrored across a picture 512 wide.
    if (row.mirror) {
      EXPECT_LT(yawRatio(points.data()), 0);
      points = mirrored(points, 512);
    }
    const tv::Mat landmarks = over(points);
    EXPECT_NEAR(yawRatio(points.data()), row.yaw, 0.05);
    const float pose[3] = {};
    int variant;
    // Ends the test on a wrong class, since the counts and calls below all depend on it.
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
    // The -1 written above marks rows that this call hasn't touched. The face's points come first,
    // so counting up to the first mark tells how many were written.
    buildSensePoints(sense, dense, row.rotation, variant, false, edges, {});
    int written = 0;
    while (written < sense.rows && sense.row<Point2f>(written)->x != -1) ++written;
    EXPECT_EQ(written, row.reshaped);
    // Without the ring the output isn't sized by the call: the caller's matrix must be large
    // enough. One row too few has to throw and not write past the end.
    tv::Mat small(row.reshaped - 1, 2, tv::kF32);
    EXPECT_THROW(buildSensePoints(small, dense, row.rotation, variant, false, edges, {}), tv::ErrorCode);
  }
}

// On heads turned by 15, 25 and 35 degrees: the length of all points' ways together, and what these add up to.
TEST(TurnedFace, EachFeatureMovesItsPoints) {
  // Length and sums tell different things. brow_widen has a length of 43.7 but sums of 0, as its
  // points move apart and cancel out; brow_lift has 137.9 and -137.6 in y, so nearly all of it
  // goes up. Rows of zeros are expected results too: mouth_lengthen, cheek_lift and mouth_lift
  // move nothing on the two heads turned further.
  const struct {
    const char* feature;
    bool preview;
    float strength;
    double ways[3][3];  // length, x, y
  } cases[] = {
      {"forehead_lengthen", false, 1, {{45.8, 2.9, -42.4}, {44.8, 5.7, -41.3}, {46.6, 11.9, -42}}},
      {"eye_rotate", false, 1, {{20.5, 0.5, -0.5}, {20.2, 0.5, -0.6}, {19.2, 0.5, -0.6}}},
      {"eye_corner_upward", false, 1, {{7.6, -0.1, -7.4}, {3.9, -0.2, -3.8}, {3.7, 0, -3.5}}},
      {"eye_enlarge", false, 1, {{22.5, 1.8, 1.8}, {22.2, 2.9, 1.8}, {21.5, 4.3, 2.2}}},
      {"eye_span_narrow", false, 1, {{43.9, -43.8, 2.3}, {45.5, -45.5, 2.2}, {45.3, -45.1, 4.1}}},
      {"nose_augment", false, 1, {{59.5, -58.9, -6.2}, {22.5, -21.9, -3.4}, {18.7, -18, -2.7}}},
      {"nose_slender", false, 1, {{21.6, -21.2, -3.9}, {23.3, -22.3, -6.7}, {25.5, -23.6, -9.6}}},
      {"nose_lengthen", false, 1, {{90.3, -16.4, 88.8}, {43.6, -12.6, 41.7}, {38.2, -14.3, 35.4}}},
      {"lip_plump", false, 1, {{9.3, 0.7, 0.7}, {11.4, -0.5, 2}, {11.3, 1, 2.4}}},
      {"lip_plump", false, -1, {{9.3, -0.7, -0.7}, {9.7, -0.6, -0.7}, {9.6, -1.1, -0.7}}},
      {"lip_plump_differ", false, 1, {{18.6, -0.6, -1.2}, {18.1, -0.2, -0.6}, {12.2, 1.2, -0.5}}},
      {"mouth_lengthen", false, 1, {{51.4, 37.2, -2.4}, {0, 0, 0}, {0, 0, 0}}},
      {"chin_lengthen", false, 1, {{92.3, -5.8, 92.1}, {83.4, -14.7, 82.1}, {47.8, -39.2, 26.1}}},
      {"apple_zone_plump", false, 1, {{49.6, -8.5, 6.4}, {36, -4.6, 0.6}, {24.3, -7.7, -12.2}}},
      {"cheek_lift", false, 1, {{193.9, 0.1, -193.8}, {0, 0, 0}, {0, 0, 0}}},
      {"face_shrink", false, 1, {{756.1, -70.1, -688.5}, {738.4, -97.4, -670.9}, {713, -110.1, -643.3}}},
      {"face_slender", false, 1, {{314.8, -287.3, 13.5}, {333, -297.7, 14.2}, {348.3, -308.9, 17.5}}},
      {"cheekbone_slender", false, 1, {{18.2, -7.1, 0.3}, {6.9, -4.4, 0.2}, {0, 0, 0}}},
      {"cheek_slender", false, 1, {{74, -73.9, 3.5}, {81, -80.9, 3.9}, {87.1, -87, 4.9}}},
      {"smile_define", false, 1, {{41.4, 5.2, -19.8}, {21.5, 20.2, -7.3}, {19.4, 18.8, -5}}},
      {"smile_define", false, -1, {{25, -6, 11.7}, {16.1, -15.2, 5.5}, {14.3, -13.8, 3.7}}},
      {"chin_slender", false, 1, {{17.6, 7.1, 10.7}, {18.1, 6.1, 10.9}, {18.1, 5.3, 10.3}}},
      {"chin_slender", false, -1, {{16.1, -6.8, -9.3}, {16.5, -6, -9.4}, {16.6, -5.3, -8.9}}},
      {"chin_adjustment", false, 1, {{55.2, -3.5, 55.1}, {54.6, -9.6, 53.8}, {53.9, -15, 51.7}}},
      {"chin_adjustment", false, -1, {{79.9, -6.8, -79}, {74, 0.8, -73.7}, {71.5, 7.6, -70.8}}},
      {"forehead_shrink", false, 1, {{31.2, -6.8, 16.2}, {31.1, -11.7, 16.5}, {32.6, -18.2, 16.6}}},
      {"brow_lengthen", false, 1, {{50.6, 0.7, 0.5}, {46.4, 0.9, 0.4}, {42.3, 1, 0.3}}},
      {"brow_lift", false, 1, {{137.9, -8.5, -137.6}, {143.1, -16.6, -142.1}, {142.4, -31.8, -138.7}}},
      {"brow_widen", false, 1, {{43.7, 0, 0}, {38.3, 0, 0}, {27.6, 0, 0}}},
      {"nose_bridge_slender", false, 1, {{1.8, -1.8, -0.3}, {1.8, -1.7, -0.5}, {1.9, -1.7, -0.7}}},
      {"nose_wing_slender", false, 1, {{20, -19.6, -3.6}, {21.6, -20.7, -6.3}, {23.6, -21.9, -8.9}}},
      {"mouth_lift", false, 1, {{103.4, -11.5, -102.8}, {0, 0, 0}, {0, 0, 0}}},
      {"face_heart_shaped", false, 1, {{180.5, -122.2, -107.7}, {190.4, -136.5, -109.8}, {163.5, -122.1, -93.2}}},
      {"nose_augment", true, 1, {{53.5, -52.9, -6.1}, {55.3, -53.8, -9.7}, {32.3, -30.8, -6.6}}},
      {"nose_lengthen", true, 1, {{96.3, -17.5, 94.7}, {74.2, -21.4, 71}, {49.2, -18.5, 45.6}}},
      {"lip_plump", true, 1, {{8.5, 0.4, 1.5}, {8.8, 0.3, 1.5}, {8.8, 0.1, 1.6}}},
      {"lip_plump_differ", true, 1, {{18.1, -0.7, 0.8}, {15.4, -0.7, 0.8}, {12.3, -0.3, 0.8}}},
      {"chin_lengthen", true, 1, {{103.4, -6.5, 103.2}, {85.7, -15.1, 84.4}, {63.6, -17.7, 61.1}}},
      {"apple_zone_plump", true, 1, {{56.6, -5.6, 9}, {45.2, -10.4, -2}, {30.9, -13, -0.7}}},
      {"brow_lift", true, 1, {{137.9, -8.5, -137.6}, {125.6, -15.1, -124.6}, {71.2, -18, -68.9}}},
      {"smile_define", true, 1, {{48.4, 1.3, -23.6}, {37.4, 11.1, -18.7}, {24.9, 17.5, -9.2}}},
  };
  for (int head = 0; head < 3; ++head) {
    const PreparedFace face(turnedFace(head));
    for (const auto& c : cases) {
      const std::string name = c.feature;
      // The preview rows pass a map with the full key, the others a plain name and strength. A
      // feature can move differently under the two: nose_augment on the second head has a length
      // of 55.3 in preview and 22.5 otherwise.
      const std::vector<Point2f> moved =
          c.preview ? face.reshaped({{name + "_shape_preview", c.strength}}) : face.reshaped(name, c.strength);
      Point2f sum = {};
      for (int i = 0; i < kDenseCount; ++i) sum += moved[i] - face.dense[i];
      // Movement gives the sum of lengths, while the vector sum keeps the direction. A sign error
      // in one half of the face can leave the first as it was but changes the second.
      const double ways[3] = {Movement(face.dense, moved).sum, sum.x, sum.y};
      for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(ways[i], c.ways[head][i], 0.1)
            << head << ": " << name << " " << c.preview << c.strength << " " << i;
      // Those without a row of their own for -1 go back as far.
      const auto goes_back = [&name](const auto& other) { return other.feature == name && other.strength < 0; };
      // Leaves out lip_plump, smile_define, chin_slender and chin_adjustment, whose rows for -1
      // are checked like any other. On the second head lip_plump has a length of 11.4 one way and
      // 9.7 the other.
      if (c.preview || std::any_of(std::begin(cases), std::end(cases), goes_back)) continue;
      const std::vector<Point2f> back = face.reshaped(name, -1);
      // Checks point by point, since errors in opposite directions would cancel out in a sum.
      for (int i = 0; i < kDenseCount; ++i)
        EXPECT_LT(distance(moved[i] - face.dense[i], face.dense[i] - back[i]), 0.3) << head << ": " << name << " " << i;
    }
  }
}

// At 15 degrees both corners of the mouth are in sight: noise in the points must not keep one of them down.
TEST(TurnedFace, SmilesWithBothHalves) {
  // The fixed seed repeats the same random numbers on each run. The normal distribution built on
  // them may still differ between standard libraries, so the test asks for a minimum way and not
  // for exact values.
  std::mt19937 random(5);
  std::normal_distribution<float> noise(0, 0.3f);
  for (int shot = 0; shot < 100; ++shot) {
    std::vector<Point2f> points = turnedFace(0);
    // x and y get noise of their own, with a standard deviation of 0.3. That shifts the measures
    // slightly from shot to shot, so a hard switch close to this angle would show up in some of
    // the hundred.
    for (Point2f& point : points) point += {noise(random), noise(random)};
    const PreparedFace face(points);
    const std::vector<Point2f> smiling = face.reshaped("smile_define", 1);
    // Each corner is checked by itself, because a total could hide that one of them stands still.
    for (int corner : {kMouthLeft, kMouthRight}) EXPECT_GT(distance(face.dense[corner], smiling[corner]), 1) << shot;
  }
}

// The hidden cheek is drawn round nose and mouth, without knots.
TEST(TurnedFace, KeepsItsContourInOrder) {
  for (int face = 0; face < 3; ++face) {
    const PreparedFace prepared(turnedFace(face));
    // The contour is rows 0 to 36; i stops at 35 because the step after it reads row i + 1.
    for (int i = 1; i < 36; ++i) {
      const Point2f before = prepared.dense[i] - prepared.dense[i - 1],
                    after = prepared.dense[i + 1] - prepared.dense[i];
      // The dot product of two steps in a row is positive while the line bends by less than 90
      // degrees. A step back fails, for example (1,0) then (-1,0) with -1, and so do two equal
      // points, whose step of length 0 gives 0.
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
    // Neighbours on a line have consecutive indices. Only the edge that closes a line joins its
    // first point to its last: points 10 to 17 would give 10-11 up to 16-17, and then 10-17 with a
    // gap of 7. So a larger gap counts one closed line.
    closed += edge[1] - edge[0] > 1;
  }
  EXPECT_EQ(closed, 6);
}

TEST(Matrices, AreRefusedWhenTheyDontFit) {
  std::vector<Point2f> points = portrait();
  // One point short of the 122 that a face has.
  points.resize(121);
  tv::Mat dense;
  EXPECT_THROW(buildDenseLandmarks(dense, over(points), 0, -1), tv::ErrorCode);
  // The count is right here, so only the element type can be the reason for the refusal.
  EXPECT_THROW(buildDenseLandmarks(dense, tv::Mat(122, 2, tv::kF64), 0, -1), tv::ErrorCode);
  FaceMeasures face;
  EXPECT_THROW(computeImageBorderWeights(over(points), 512, 512, face), tv::ErrorCode);
  // Both have two columns of the same type and differ only in their number of rows.
  EXPECT_THROW(matSubtract(tv::Mat(122, 2, tv::kF32), tv::Mat(121, 2, tv::kF32)), tv::ErrorCode);
}

}  // namespace
}  // namespace portrait_ed
