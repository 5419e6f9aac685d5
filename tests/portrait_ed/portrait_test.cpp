// A portrait in, numbers out: a wrong coefficient, row, sign or order in the reshaping shows here.
#include <gtest/gtest.h>

#include "face.h"

namespace portrait_ed {
namespace {

// The tolerance holds for x and y separately, not for the distance. The default of 0.02 leaves
// room for expected values written with two decimals.
void expectPoint(Point2f point, float x, float y, float tolerance = 0.02f) {
  EXPECT_NEAR(point.x, x, tolerance);
  EXPECT_NEAR(point.y, y, tolerance);
}

// Adds up in double so that rounding doesn't pile up over hundreds of float points. The list must
// not be empty, or the division gives NaN.
Point2f meanOf(const std::vector<Point2f>& points) {
  double x = 0, y = 0;
  for (Point2f point : points) {
    x += point.x;
    y += point.y;
  }
  return {float(x / points.size()), float(y / points.size())};
}

TEST(Portrait, MeasuresAndBuiltPoints) {
  const Point2f* landmarks = portrait().data();
  const PreparedFace face(portrait());
  EXPECT_NEAR(meanBridgeSegmentLength(landmarks), 9.609, 1e-3);
  EXPECT_NEAR(yawRatio(landmarks), 0.026, 1e-3);
  EXPECT_NEAR(gapRatio63(landmarks), 0.627, 1e-3);
  EXPECT_NEAR(gapRatio85(landmarks), 3.102, 1e-3);
  EXPECT_NEAR(face.measures.lastContourClearanceRatio, 1.856, 1e-3);
  // Rotation 0 with variant -1 is the pair that the sensePoints call below takes as literals, so
  // the two have to agree.
  EXPECT_EQ(face.rotation, 0);
  EXPECT_EQ(face.variant, -1);
  for (int i = 0; i < kDenseCount; ++i) EXPECT_EQ(face.measures.imageBorderWeights[i], 1) << i;

  struct Row {
    int row;
    float x, y;
  };
  for (const Row& row : {Row{60, 204.06f, 97.04f},
                         {102, 222.01f, 154.59f},
                         {140, 194.83f, 139.58f},
                         {176, 188.99f, 132.52f},
                         {207, 221.51f, 169.02f},
                         {237, 220.10f, 188.65f},
                         {262, 227.60f, 44.23f},
                         {278, 228.36f, 24.04f}}) {
    SCOPED_TRACE(row.row);
    expectPoint(face.dense[row.row], row.x, row.y);
  }
  // The sampled rows catch points in the wrong order, which a mean can't see; the mean catches
  // errors in rows that aren't sampled.
  expectPoint(meanOf(face.dense), 224.118f, 122.772f, 2e-3f);

  std::vector<Point2f> sense(kMaxSenseCount);
  ASSERT_EQ(sensePoints(sense.data(), face.dense.data(), 0, -1, true, nullptr), 626);
  // One bad point is enough to fail: among 626 points, an error of more than 1.252 along one axis
  // shifts the mean by over 0.002. The mean takes in the whole buffer, so entries left unwritten
  // would pull it towards 0.
  expectPoint(meanOf(sense), 224.235f, 120.244f, 2e-3f);
  for (const Row& row :
       {Row{200, 183.79f, 110.73f}, {285, 204.41f, 140.03f}, {485, 271.36f, 84.07f}, {605, 173.32f, 96.84f}}) {
    SCOPED_TRACE(row.row);
    expectPoint(sense[row.row], row.x, row.y);
  }
}

struct Expected {
  const char* feature;
  float strength;
  int rows, row;  // how many move, and one of those that move farthest
  // x and y are the way of that one row, with y growing downwards, so -3.50 is a move up; sum adds
  // up the lengths of the ways of all rows.
  float x, y, sum;
};
// A feature has a second row, for -1, when that isn't the mirror image of 1: chin_adjustment moves
// 17 points one way and 23 the other.
constexpr Expected kExpected[] = {
    {"forehead_lengthen", 1, 9, 262, 0.17f, -3.50f, 20.85f},  {"eye_rotate", 1, 24, 75, 0, -1.13f, 16.16f},
    {"eye_corner_upward", 1, 6, 75, 0.01f, -0.68f, 3.23f},    {"eye_enlarge", 1, 24, 76, 0.85f, 0.25f, 17.49f},
    {"eye_span_narrow", 1, 28, 57, 1.20f, 0.06f, 33.63f},     {"nose_augment", 1, 14, 81, 0.86f, 0.06f, 8.50f},
    {"nose_slender", 1, 20, 88, -1.42f, -0.10f, 18.38f},      {"nose_lengthen", 1, 22, 85, -0.14f, 1.92f, 34.59f},
    {"lip_plump", 1, 10, 102, -0.10f, 1.54f, 9.84f},          {"lip_plump_differ", 1, 10, 97, -0.01f, -1.15f, 5.90f},
    {"mouth_lengthen", 1, 30, 146, 2.88f, 0.14f, 37.72f},     {"chin_lengthen", 1, 17, 17, -0.17f, 3.84f, 35.45f},
    {"apple_zone_plump", 1, 30, 184, -1.69f, -0.62f, 18.23f}, {"cheek_lift", 1, 32, 198, -0.11f, -3.19f, 66.60f},
    {"face_shrink", 1, 152, 18, 0.16f, -3.06f, 263.53f},      {"face_slender", 1, 119, 198, -3.52f, -0.19f, 208.87f},
    {"cheekbone_slender", 1, 14, 33, -0.94f, -0.05f, 7.58f},  {"cheek_slender", 1, 34, 26, -2.36f, -0.13f, 46.10f},
    {"smile_define", 1, 4, 93, -3.13f, -3.96f, 17.30f},       {"smile_define", -1, 4, 99, -2.76f, 2.59f, 12.53f},
    {"chin_slender", 1, 17, 18, -0.06f, 1.42f, 8.63f},        {"chin_slender", -1, 17, 19, -0.09f, -0.86f, 7.97f},
    {"chin_adjustment", 1, 17, 18, -0.15f, 3.41f, 27.16f},    {"chin_adjustment", -1, 23, 21, -0.23f, -4.37f, 50.71f},
};

TEST(Portrait, EachFeatureMovesItsPoints) {
  const PreparedFace face(portrait());
  for (const Expected& expected : kExpected) {
    SCOPED_TRACE(testing::Message() << expected.feature << " " << expected.strength);
    const std::vector<Point2f> moved = face.reshaped(expected.feature, expected.strength);
    const Movement movement(face.dense, moved);
    EXPECT_EQ(movement.rows, expected.rows);
    // Compares lengths and not row numbers, so a different row that moves equally far doesn't fail
    // the test.
    EXPECT_NEAR(movement.largest, distance(face.dense[expected.row], moved[expected.row]), 1e-3);
    expectPoint(moved[expected.row] - face.dense[expected.row], expected.x, expected.y);
    // Half a percent of the total: 1.32 for face_shrink, but only 0.016 for eye_corner_upward.
    EXPECT_NEAR(movement.sum, expected.sum, expected.sum * 0.005);

    const bool lopsided = std::string(expected.feature) == "smile_define" ||
                          std::string(expected.feature).starts_with("chin_slender") ||
                          std::string(expected.feature) == "chin_adjustment";
    if (lopsided) continue;
    // At -1 a point has to go equally far the other way: where 1 gives +3.84 in y, dense minus
    // back must give +3.84 too. Eye features get a wider tolerance: a point turned by the same
    // angle either way follows an arc, so its two ways aren't exact opposites.
    const std::vector<Point2f> back = face.reshaped(expected.feature, -1);
    const float turn = std::string(expected.feature).starts_with("eye_") ? 0.1f : 1e-3f;
    for (int i = 0; i < kDenseCount; ++i) {
      expectPoint(face.dense[i] - back[i], moved[i].x - face.dense[i].x, moved[i].y - face.dense[i].y, turn);
    }
  }
}

TEST(Portrait, AllFeaturesTogether) {
  const PreparedFace face(portrait());
  ParamMap levels;
  // Names that stand twice in the table write the same key with the same 0.5, so 24 rows give 21
  // levels. The strengths in the table play no part here.
  for (const Expected& expected : kExpected) levels[std::string(expected.feature) + "_shape_rot0_capture"] = 0.5f;
  const Movement movement(face.dense, face.reshaped(levels));
  EXPECT_EQ(movement.rows, 203);
  EXPECT_EQ(movement.farthest, 99);
  EXPECT_NEAR(movement.largest, 3.60, 0.02);
  // This total can't be had from the table: half of its sums for strength 1 come to about 453, but
  // a point pulled several ways at once moves by less than the lengths of those ways added up.
  EXPECT_NEAR(movement.sum, 295.1, 1.5);
}

}  // namespace
}  // namespace portrait_ed
