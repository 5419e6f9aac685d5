#include <gtest/gtest.h>

#ifdef BELVISTA_PHOTOS

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

#include "api/face_fits.h"
#include "face/face3d/state.h"
#include "face/photo.h"

namespace {

// Beside another face. The landmarks' distances come from a second fit, which gives the same to the bit.
TEST(FaceFits, LayAHeadOverThePortrait) {
  Picture wide(712, 512);
  Paste(&wide, test::Woman(), 0, 200);
  Paste(&wide, test::Portrait(), 200, 0);
  const test::CameraPicture photo(wide, BELVISTA_BGR888);
  const std::unique_ptr<FaceAnalysis> analysis = MakeFaceAnalysis();
  ASSERT_EQ(0, analysis->Start());
  FaceFindings found;
  ASSERT_EQ(0, analysis->Find(photo.desc, 0, &found));
  analysis->Stop();
  ASSERT_EQ(2, found.faces.count++);  // a third one without landmarks gets no head
  FaceFit fits[10];
  EXPECT_EQ(1, FitFaces3D(photo.desc, {}, found.points, fits));
  ASSERT_EQ(0, FitFaces3D(photo.desc, found.faces, found.points, fits));
  EXPECT_FALSE(fits[2].vertices);
  const FaceFit& fit = fits[1];

  Face3DState* state = nullptr;
  ASSERT_EQ(0, Face3D_Create(nullptr, &state));
  const Face3DCamera camera = {
      photo.desc.width, photo.desc.height, fit.camera[0], fit.camera[4], fit.camera[2], fit.camera[5], {}};
  constexpr Face3DOptions kOptions = {1, 5, 0};
  Face3DMesh mesh;
  float pose[12];
  ASSERT_EQ(0, Face3D_Process(state, &camera, found.points[1][0], &kOptions, &mesh, pose));
  EXPECT_TRUE(std::equal(pose, pose + 12, fit.pose));
  ASSERT_EQ(3 * mesh.vertexCount, fit.vertices.size());
  ASSERT_EQ(3 * mesh.triangleCount, fit.triangles.size());
  EXPECT_TRUE(std::equal(fit.vertices.begin(), fit.vertices.end(), mesh.vertices));
  EXPECT_TRUE(std::equal(fit.triangles.begin(), fit.triangles.end(), mesh.triangles));
  state->weights.setOnes();
  std::vector<float> distances;
  const face3d::Points points = face3d::PointsOn(*state);
  for (int i = 0; i < face3d::kLandmarks; ++i)
    distances.push_back(face3d::See(*state, i, points.col(i)).residual.norm());
  Face3D_Release(&state);
  std::sort(distances.begin(), distances.end());
  EXPECT_LT(distances[distances.size() / 2], 0.8);  // pixels
  EXPECT_LT(distances.back(), 5);

  // Angles towards the camera, which sees the face a little from one side.
  const Eigen::Map<const Eigen::Matrix<float, 3, 4, Eigen::RowMajor>> rows(fit.pose);
  const Eigen::RowVector3f away = rows.col(3).normalized().transpose();
  const Eigen::RowVector3f across = Eigen::RowVector3f(away[2], 0, -away[0]).normalized();
  Eigen::Matrix3f facing;
  facing << across, away.cross(across), away;
  const Eigen::Matrix3f turn = Eigen::Vector3f(1, -1, -1).asDiagonal() * facing * rows.leftCols<3>();
  constexpr double kDegree = std::numbers::pi / 180;
  EXPECT_NEAR(-1.7, std::atan2(turn(0, 2), turn(2, 2)) / kDegree, 1);
  EXPECT_NEAR(-4.2, std::atan2(turn(1, 0), turn(1, 1)) / kDegree, 1);
}

}  // namespace

#endif
