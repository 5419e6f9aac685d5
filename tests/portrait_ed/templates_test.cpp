// The face templates that are compiled in, and how they are read.
#include <gtest/gtest.h>

#include <cereal/archives/binary.hpp>
#include <sstream>

#include "data/embedded.h"
#include "face.h"
#include "portrait_ed/warp/deformer.h"

namespace portrait_ed {
namespace {

// Bytes at the front of the embedded file that aren't part of the cereal data; Archive() skips
// them.
constexpr size_t kBanner = 31;
constexpr int kTemplates = 5;

struct Sizes {
  int triangles, vertices, controls, height, width, ring;
};
// The index is the rotation class for the first four; the last is rotation 0 with variant 0. The
// numbers of a row depend on each other: a mesh without holes has 2 * vertices - ring - 2
// triangles, here 2 * 1292 - 120 - 2 = 2462. Change one and the others must follow.
constexpr Sizes kSizes[kTemplates] = {{2462, 1292, 626, 438, 282, 120},
                                      {2458, 1290, 572, 388, 230, 120},
                                      {1866, 994, 410, 434, 244, 120},
                                      {1469, 786, 344, 364, 204, 101},
                                      {2432, 1277, 620, 268, 216, 120}};

// The file must hold at least kBanner bytes, since the subtraction is unsigned and would wrap
// round.
std::string Archive() {
  const EmbeddedBytes file = EmbeddedFile("templates/reshape.bin");
  return {reinterpret_cast<const char*>(file.data) + kBanner, file.size - kBanner};
}

// The records follow one another without an index, so one archive has to run through all of them
// in order. When the bytes end early, cereal throws and the templates before that point are
// already replaced.
void Load(PredefinedDeformer (&templates)[kTemplates], const std::string& bytes) {
  std::istringstream stream(bytes);
  cereal::BinaryInputArchive archive(stream);
  for (PredefinedDeformer& each : templates) each.load(archive);
}

// Copies the points out, so the result stays as it was when the deformer later writes to its
// matrix. The rows must lie in memory without padding, and there must be at least as many as asked
// for, as nothing here checks it.
PointMatrix Points(const tv::Mat& mat, int rows) {
  return Eigen::Map<const Eigen::Matrix<float, Eigen::Dynamic, 2, Eigen::RowMajor>>(mat.row<float>(), rows, 2);
}

// Goes row by row, so it works whichever way PointMatrix is laid out in memory.
tv::Mat Mat(const PointMatrix& points) {
  tv::Mat mat(static_cast<int>(points.rows()), 2, tv::kF32);
  for (int i = 0; i < mat.rows; ++i) Eigen::Map<Eigen::RowVector2f>(mat.row<float>(i)) = points.row(i);
  return mat;
}

float Farthest(const PointMatrix& a, const PointMatrix& b) { return (a - b).rowwise().norm().maxCoeff(); }

// Twice the area of each triangle; below 0 when it's folded over.
Eigen::VectorXf Areas(const tv::Mat& triangles, const PointMatrix& vertices) {
  Eigen::VectorXf areas(triangles.rows);
  for (int i = 0; i < triangles.rows; ++i) {
    const uint16_t* corners = triangles.row<uint16_t>(i);
    const Eigen::RowVector2f a = vertices.row(corners[0]);
    const Eigen::RowVector2f b = vertices.row(corners[1]) - a, c = vertices.row(corners[2]) - a;
    // Cross product of the two sides that leave the first corner. Corners (0,0), (1,0), (0,1) give
    // 1 * 1 - 0 * 0 = 1; with the last two swapped it's -1.
    areas[i] = b.x() * c.y() - b.y() * c.x();
  }
  return areas;
}

class Templates : public testing::Test {
 protected:
  // Loads afresh for each test, so a test may overwrite the templates without disturbing the next
  // one.
  void SetUp() override { Load(templates_, Archive()); }
  PredefinedDeformer templates_[kTemplates];
};

TEST_F(Templates, MeshesAreWholeAndLieOneWayRound) {
  for (int i = 0; i < kTemplates; ++i) {
    SCOPED_TRACE(i);
    const PredefinedDeformer& face = templates_[i];
    const Sizes& sizes = kSizes[i];
    EXPECT_EQ(face.triangles().rows, sizes.triangles);
    // Stops here on a wrong count, because Points() below would read past the end of the matrix.
    ASSERT_EQ(face.vertices().rows, sizes.vertices);
    EXPECT_EQ(face.controlPoints(), sizes.controls);
    for (const tv::Mat& picture : {face.map2(), face.mask()}) {
      EXPECT_EQ(picture.rows, sizes.height);
      EXPECT_EQ(picture.cols, sizes.width);
    }
    const PointMatrix vertices = Points(face.vertices(), sizes.vertices);
    std::map<std::pair<int, int>, int> edges;
    const Eigen::VectorXf areas = Areas(face.triangles(), vertices);
    EXPECT_GT(areas.minCoeff(), 0);
    for (int row = 0; row < face.triangles().rows; ++row) {
      const uint16_t* corners = face.triangles().row<uint16_t>(row);
      // Edges are stored with their direction. Triangles that lie the same way round pass their
      // common edge in opposite directions: (0,1,2) has 1-2 and (2,1,3) has 2-1. A count of 2
      // would mean two triangles on the same side of one edge.
      for (int k = 0; k < 3; ++k) ++edges[{corners[k], corners[(k + 1) % 3]}];
    }
    // The edges without a neighbour are the ring round the face: one closed line, filled without gap or overlap.
    int ring = 0;
    double ring_area = 0;  // twice
    for (const auto& [edge, count] : edges) {
      EXPECT_EQ(count, 1);
      if (edges.contains({edge.second, edge.first})) continue;
      ++ring;
      const Eigen::RowVector2f a = vertices.row(edge.first), b = vertices.row(edge.second);
      // Shoelace formula. Each term needs only its own edge, so it doesn't matter that the map
      // yields the ring's edges sorted by index and not in walking order.
      ring_area += double{a.x()} * b.y() - double{a.y()} * b.x();
    }
    EXPECT_EQ(ring, sizes.ring);
    // Both sides are twice an area, so neither is halved. The margin covers float rounding over
    // some two thousand triangles.
    EXPECT_NEAR(areas.sum(), ring_area, 0.5);
  }
}

TEST_F(Templates, LightStaysInsideItsRegion) {
  for (const PredefinedDeformer& face : templates_) {
    int highest = 0;
    for (int y = 0; y < face.mask().rows; ++y) {
      // The mask has one byte per pixel and map2 has two, hence the index 2 * x below. Where the
      // mask is 0, both bytes of map2 must be 0.
      const uint8_t *region = face.mask().row<uint8_t>(y), *light = face.map2().row<uint8_t>(y);
      for (int x = 0; x < face.mask().cols; ++x) {
        ASSERT_LE(region[x], 4);
        const int strongest = std::max(light[2 * x], light[2 * x + 1]);
        ASSERT_TRUE(region[x] != 0 || strongest == 0) << x << " " << y;
        highest = std::max(highest, strongest);
      }
    }
    EXPECT_GT(highest, 50);
    EXPECT_LT(highest, 100);
  }
}

// The meshes were drawn over the points that the library sets on five faces; it must still set them there.
TEST_F(Templates, LibrarySetsThePointsThatTheMeshesHangOn) {
  std::vector<Point2f> faces[kTemplates];
  std::ifstream file(BELVISTA_SOURCE_DIR "/tools/reshape/template-faces.csv");
  std::string line;
  std::getline(file, line);
  Point2f point;
  // The second column is read but not stored, and sscanf doesn't count it, so a good line gives 3.
  // Points are numbered by the order of their lines alone. Records count from 1. If the file can't
  // be opened, the lists stay empty and the size check below fails.
  for (int record;
       std::getline(file, line) && std::sscanf(line.c_str(), "%d,%*d,%f,%f", &record, &point.x, &point.y) == 3;) {
    faces[record - 1].push_back(point);
  }
  for (int i = 0; i < kTemplates; ++i) {
    // The last template shares rotation 0 with the first and differs by its variant, 0 in place of
    // -1.
    const bool down = i == kTemplates - 1;
    ASSERT_EQ(faces[i].size(), size_t{kLandmarks});
    Point2f dense[kDenseCount], sense[kMaxSenseCount];
    denseLandmarks(dense, faces[i].data(), down ? 0 : i);
    ASSERT_EQ(sensePoints(sense, dense, down ? 0 : i, down ? 0 : -1, true, nullptr), kSizes[i].controls);
    PointMatrix set(kSizes[i].controls, 2);
    for (int k = 0; k < set.rows(); ++k) set.row(k) << sense[k].x, sense[k].y;
    const PointMatrix controls = Points(templates_[i].vertices(), kSizes[i].controls);
    // The mesh may lie in other coordinates than the face, so the fitted map brings its control
    // points over first. For row vectors, the upper two rows turn and scale, and the third is the
    // shift. What remains is the difference in shape.
    Eigen::Matrix<float, 3, 2> map;
    estimateTransform(map, controls, set);
    EXPECT_LT(Farthest((controls * map.topRows<2>()).rowwise() + map.row(2), set), 1e-5) << i;
  }
}

TEST_F(Templates, MeshFollowsItsPoints) {
  for (int i = 0; i < kTemplates; ++i) {
    SCOPED_TRACE(i);
    const int count = kSizes[i].vertices;
    const PointMatrix vertices = Points(templates_[i].vertices(), count);
    const PointMatrix controls = vertices.topRows(kSizes[i].controls);
    tv::RefPtr<PredefinedDeformerData> data;
    // applyInit creates the data that applyNew then works on, so it has to come first. Given the
    // template's own control points, it must return the template's own vertices; moving all
    // control points by one shift must carry the whole mesh along.
    templates_[i].applyInit(data, Mat(controls));
    EXPECT_LT(Farthest(Points(data->initVertices(), count), vertices), 2e-3);
    const Eigen::RowVector2f shift(12, -7);
    templates_[i].applyNew(data, Mat(controls.rowwise() + shift));
    EXPECT_LT(Farthest(Points(data->newVertices(), count), vertices.rowwise() + shift), 2e-3);
  }
}

TEST_F(Templates, PortraitMovesWhereItsFeaturesAre) {
  struct {
    const char* feature;
    int moving;
    float farthest;
  } const cases[] = {{"face_slender", 513, 3.53f},
                     {"chin_lengthen", 161, 3.91f},
                     {"nose_slender", 116, 1.42f},
                     {"smile_define", 158, 5.04f}};
  const PreparedFace face(portrait());
  Point2f sense[kMaxSenseCount];
  const int count = sensePoints(sense, face.dense.data(), 0, -1, true, nullptr), vertices = kSizes[0].vertices;
  tv::Mat points;
  // Wraps the array without copying: sensePoints writes new values into sense below, and applyNew
  // sees them through this matrix. The array must therefore outlive it.
  points.wrap(count, 2, tv::kF32, sense);
  tv::RefPtr<PredefinedDeformerData> data;
  templates_[0].applyInit(data, points);
  const PointMatrix before = Points(data->initVertices(), vertices);
  EXPECT_GT(Areas(templates_[0].triangles(), before).minCoeff(), 0);
  EXPECT_NEAR(before.col(0).minCoeff(), 172.7, 0.1);
  EXPECT_NEAR(before.col(1).maxCoeff(), 188.7, 0.1);
  for (const auto& [feature, moving, farthest] : cases) {
    SCOPED_TRACE(feature);
    // With false only the points of the face are rewritten, so the ring round it keeps the values
    // from the first call. Each case starts from the unmoved face, not from the case before.
    sensePoints(sense, face.reshaped(feature, 1).data(), 0, -1, false, nullptr);
    templates_[0].applyNew(data, points);
    const PointMatrix after = Points(data->newVertices(), vertices);
    const Eigen::VectorXf ways = (after - before).rowwise().norm();
    // The threshold is on the squared length, so a vertex counts as moving from about 0.032 on.
    // Five percent leaves room for those near that limit: 513 may be off by 25.
    EXPECT_NEAR((ways.array().square() > 0.001f).count(), moving, 0.05 * moving);
    EXPECT_NEAR(ways.maxCoeff(), farthest, 0.02);
    // No triangle may turn over even at full strength, or the picture would fold there.
    EXPECT_GT(Areas(templates_[0].triangles(), after).minCoeff(), 0);
  }
}

TEST_F(Templates, SavedAsTheyWereLoaded) {
  std::ostringstream stream;
  {
    // The inner scope destroys the archive before the stream is read, as cereal only promises
    // complete output after that.
    cereal::BinaryOutputArchive archive(stream);
    for (const PredefinedDeformer& face : templates_) face.save(archive);
  }
  // Compared as a plain condition, so that a failure doesn't print the whole binary content.
  EXPECT_TRUE(stream.str() == Archive());
}

TEST_F(Templates, CutArchiveIsRefused) {
  const std::string whole = Archive();
  // Loading into the same templates: each keeps the last record that was whole.
  for (size_t size = 0; size < whole.size(); size += 20011) {
    // The cuts fall at 0, 20011, 40022 and so on, at the start and inside the data but short of
    // its end.
    EXPECT_THROW(Load(templates_, whole.substr(0, size)), cereal::Exception) << size;
  }
  // No cut reaches the end of the last record, so this template must still be the one from SetUp:
  // a load that throws may not leave it half replaced.
  EXPECT_EQ(templates_[kTemplates - 1].vertices().rows, kSizes[kTemplates - 1].vertices);
}

}  // namespace
}  // namespace portrait_ed
