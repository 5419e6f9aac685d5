// The 3D head fitted to each face: how well it lies on the photo, and what skin smoothing makes of it.
#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <numeric>

#include "api/face_fits.h"
#include "face/face3d/state.h"
#include "face/landmarks.h"
#include "tools/gallery/engine_run.h"

namespace {

using Vertices = Eigen::Matrix3Xf;  // before the camera: x to the right, y down, z away

// The fit as the fitting module holds it, with the model's landmarks where the pose shows them.
struct Fitted {
  Fitted(const FaceFit& fit, const GalleryFace& face, const Picture& photo) {
    if (!Face3D_SetupModel(&state, EmbeddedFaceModel())) return;
    if (!Face3D_ConvertLandmarks(face.points[0], &state.observed, &state.faceHeight)) return;
    state.camera = {photo.width, photo.height, fit.camera[0], fit.camera[4], fit.camera[2], fit.camera[5], {}};
    state.shape = Eigen::Map<const Eigen::VectorXf>(fit.vertices.get(), state.shape.size());
    state.pose.topRows<3>() = Eigen::Map<const Eigen::Matrix<float, 3, 4, Eigen::RowMajor>>(fit.pose);
    face3d::updateContour(&state);
    mesh = Seen(Eigen::Map<const Vertices>(state.shape.data(), 3, state.shape.size() / 3));
    landmarks = InPicture(Seen(face3d::PointsOn(state)));
  }
  Vertices Seen(const Vertices& points) const {
    return (state.pose.topLeftCorner<3, 3>() * points).colwise() + state.pose.topRightCorner<3, 1>();
  }
  Eigen::Matrix2Xf InPicture(const Vertices& seen) const {
    const Face3DCamera& camera = state.camera;
    Eigen::Matrix2Xf out(2, seen.cols());
    out.row(0) = camera.fx * seen.row(0).array() / seen.row(2).array() + camera.cx;
    out.row(1) = camera.fy * seen.row(1).array() / seen.row(2).array() + camera.cy;
    return out;
  }

  Face3DState state;
  Vertices mesh;
  Eigen::Matrix2Xf landmarks;
};

// Lit from the camera, the farthest triangles first.
void DrawMesh(const Fitted& fitted, const Vertices& mesh, Picture* onto) {
  const Eigen::Matrix2Xf at = fitted.InPicture(mesh);
  const int32_t* corners = fitted.state.model.triangles.data();
  std::vector<size_t> order(fitted.state.model.triangles.size() / 3);
  std::iota(order.begin(), order.end(), size_t{0});
  const auto depth = [&](size_t t) {
    return mesh(2, corners[3 * t]) + mesh(2, corners[3 * t + 1]) + mesh(2, corners[3 * t + 2]);
  };
  std::sort(order.begin(), order.end(), [&](size_t a, size_t b) { return depth(a) > depth(b); });
  for (const size_t t : order) {
    const int32_t* v = corners + 3 * t;
    const Eigen::Vector3f a = mesh.col(v[0]), b = mesh.col(v[1]), c = mesh.col(v[2]);
    const Eigen::Vector3f normal = (b - a).cross(c - a).normalized();
    if (!(normal.dot(a) < 0)) continue;
    const float light = std::max(normal.dot(Eigen::Vector3f(-0.35f, -0.45f, -0.82f)), 0.0f);
    const uint32_t grey = static_cast<uint32_t>(50 + 200 * std::min(light, 1.0f));
    const double triangle[3][2] = {{at(0, v[0]), at(1, v[0])}, {at(0, v[1]), at(1, v[1])}, {at(0, v[2]), at(1, v[2])}};
    FillTriangle(onto, triangle, grey * 0x10101);
  }
}

// Half transparent over the photo; green the points found, red the way to the model's.
Picture Overlay(const Fitted& fitted, const Picture& photo) {
  Picture out = photo;
  DrawMesh(fitted, fitted.mesh, &out);
  for (size_t i = 0; i < out.bgr.size(); ++i) out.bgr[i] = static_cast<uint8_t>((out.bgr[i] + photo.bgr[i]) / 2);
  for (int i = 0; i < face3d::kLandmarks; ++i) {
    const Eigen::Vector2f from = fitted.state.observed.col(i), to = fitted.landmarks.col(i);
    DrawLine(&out, from[0], from[1], to[0], to[1], 0xFF0000);
    DrawDot(&out, from[0], from[1], std::max(0.5, fitted.state.faceHeight / 400.0), 0x00E000);
  }
  return out;
}

Picture FromTheSide(const Fitted& fitted, const Picture& photo) {
  const Eigen::Vector3f centre = fitted.mesh.rowwise().mean();
  const float half = std::numbers::sqrt2_v<float> / 2;
  Eigen::Matrix3f turn;
  turn << half, 0, half, 0, 1, 0, -half, 0, half;
  Picture out(photo.width, photo.height);
  DrawMesh(fitted, (turn * (fitted.mesh.colwise() - centre)).colwise() + centre, &out);
  return out;
}

// Towards the camera, not the picture's plane, so that they compare with those of the tracker.
void PrintFigures(const Fitted& fitted, const GalleryFace& face) {
  const Eigen::Vector3f d = fitted.state.pose.topRightCorner<3, 1>().normalized();
  const Eigen::Vector3f x = Eigen::Vector3f(d[2], 0, -d[0]).normalized();
  Eigen::Matrix3f q;
  q << x.transpose(), d.cross(x).transpose(), d.transpose();
  const Eigen::Matrix3f a = Eigen::Vector3f(1, -1, -1).asDiagonal() * q * fitted.state.pose.topLeftCorner<3, 3>();
  constexpr float kDegrees = 180 / std::numbers::pi_v<float>;
  const float yaw = std::atan2(a(0, 2), a(2, 2)), pitch = std::asin(std::clamp(a(1, 2), -1.0f, 1.0f));
  const float roll = std::atan2(a(1, 0), a(1, 1));

  Eigen::VectorXf away = (fitted.landmarks - fitted.state.observed).colwise().norm();
  std::sort(away.begin(), away.end());
  const float median = (away[face3d::kLandmarks / 2 - 1] + away[face3d::kLandmarks / 2]) / 2;
  const float largest = away[face3d::kLandmarks - 1];
  const float* one = face.points[face::landmarks::kEye1Middle];
  const float* other = face.points[face::landmarks::kEye2Middle];
  const float eyes = std::hypot(one[0] - other[0], one[1] - other[1]) / 100;
  std::printf("yaw %.1f, pitch %.1f, roll %.1f; points off by %.2f pixels (%.1f %%), at most %.2f (%.1f %%)\n",
              yaw * kDegrees, pitch * kDegrees, roll * kDegrees, median, median / eyes, largest, largest / eyes);
}

}  // namespace

int RunFace3D(const Task& task) {
  EngineRun run(task);
  FaceFit fits[10];
  Picture photo = task.photo;
  const int32_t result = FitFaces3D(DescOf(&photo), task.found.faces, task.found.points, fits);
  if (!run.problem().empty() || result != 0) {
    std::fprintf(stderr, "%s\n", run.problem().empty() ? "the fit cannot start" : run.problem().c_str());
    return 1;
  }
  std::vector<Tile> smoothed;  // whole photos
  for (const int level : task.levels) {
    FeatureSettings settings = run.Settings();
    settings.eSkinSoften.state = kStateOn;
    for (auto& value : settings.eSkinSoften.levels) value = level;
    run.UseMeshes(nullptr);
    smoothed.push_back({run.Retouch(settings), std::to_string(level)});
    run.UseMeshes(fits);
    smoothed.push_back({run.Retouch(settings), std::to_string(level) + " with mesh"});
  }
  Sheet sheet;
  for (size_t i = 0; i < task.faces.size(); ++i) {
    const Region region = RegionsOf(photo, task.faces[i]).front();
    std::vector<Tile> tiles = {{Cut(photo, region, 640), "photo"}};
    std::printf("face %d: ", static_cast<int>(i));
    if (fits[i].vertices) {
      const Fitted fitted(fits[i], task.faces[i], photo);
      PrintFigures(fitted, task.faces[i]);
      tiles.push_back({Cut(Overlay(fitted, photo), region, 640), "mesh"});
      tiles.push_back({Cut(FromTheSide(fitted, photo), region, 640), "turned"});
    } else {
      std::printf("rejected\n");
    }
    for (const Tile& tile : smoothed) tiles.push_back({Cut(tile.picture, region, 640), tile.label});
    sheet.Row(std::move(tiles));
  }
  return sheet.Write(task.out);
}
