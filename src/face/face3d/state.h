// What one fit works on, and its steps, file by file. Lengths on the model are millimetres.
#pragma once

#include <Eigen/Core>
#include <chrono>
#include <cstdint>
#include <span>

#include "data/embedded.h"
#include "face/face3d/face3d.h"

namespace face3d {

// The landmarks of the model: first those that slide along the face's outline, one a line, then the fixed ones.
inline constexpr int kOutline = 37, kFixed = 81, kLandmarks = kOutline + kFixed;
inline constexpr int kYawTables = 19;

using Points = Eigen::Matrix<float, 3, kLandmarks>;
using Observed = Eigen::Matrix<float, 2, kLandmarks>;
using Weights = Eigen::Matrix<float, kLandmarks, 1>;
using Table = Eigen::Map<const Eigen::MatrixXf>;

}  // namespace face3d

// A point of the surface: w1 a + w2 b + (1 - w1 - w2) c.
struct Face3DLandmarkDef {
  float w1, w2;
  int32_t a, b, c;  // vertices

  // `values` holds x, y and z of each vertex.
  Eigen::Vector3f On(const float* values) const {
    using Vertex = Eigen::Map<const Eigen::Vector3f>;
    return w1 * Vertex(values + 3 * a) + w2 * Vertex(values + 3 * b) + (1 - w1 - w2) * Vertex(values + 3 * c);
  }
};

// Points into the record. A basis has a column for each component.
struct Face3DModel {
  face3d::Table mean{nullptr, 0, 1};  // x, y, z of each vertex
  face3d::Table identity{nullptr, 0, 0}, expression{nullptr, 0, 0};
  face3d::Table correction{nullptr, 0, 0};                       // a row for each vertex
  face3d::Table extraMean{nullptr, 0, 1}, extra{nullptr, 0, 0};  // no step reads these two
  face3d::Table texture{nullptr, 2, 0};                          // nor this: a place in a texture for each vertex
  std::span<const int32_t> triangles;                            // three vertices each
  std::span<const Face3DLandmarkDef> fixed;
  std::span<const Face3DLandmarkDef> outline[face3d::kOutline];  // candidates, from the outside inwards
};

struct Face3DState {
  Face3DModel model;
  Face3DCamera camera = {};
  face3d::Observed observed;  // pixels
  int32_t faceHeight = 0;     // pixels
  float yaw = 0;              // degrees
  Face3DLandmarkDef landmarks[face3d::kLandmarks] = {};
  face3d::Weights weights;
  face3d::Weights weightTables[face3d::kYawTables];  // 0: frontal; 1 to 9: each ten degrees; 10 to 18: the other way
  Eigen::Matrix4f pose;
  Eigen::VectorXf identity, expression;
  Eigen::VectorXf correction;  // for x, then y, then z; not part of the shape
  Eigen::VectorXf shape;       // x, y, z of each vertex
};

// model.cpp
bool Face3D_LoadModel(Face3DModel* model, EmbeddedBytes record);  // which must outlive the model
bool Face3D_SetupModel(Face3DState* state, EmbeddedBytes record);
void Face3D_BuildWeightTables(Face3DState* state);
void Face3D_Reset(Face3DState* state);

// fit.cpp
// False when the points are not numbers or far outside of any picture.
bool Face3D_ConvertLandmarks(const float* landmarks, face3d::Observed* observed, int32_t* faceHeight);
// The weighted sum of squared distances, in pixels.
float Face3D_ReprojectionError(const Eigen::Ref<const Eigen::Matrix3Xf>& points,
                               const Eigen::Ref<const Eigen::Matrix2Xf>& observed,
                               const Eigen::Ref<const Eigen::VectorXf>& weights, const Face3DCamera& camera,
                               const Eigen::Matrix4f& pose);
bool Face3D_Fit(Face3DState* state, const float* landmarks, const Face3DCamera& camera, bool enableExpression,
                bool enableCorrection, int32_t iterations);

// pnp.cpp
struct Face3DPnP {
  double fu = 0, fv = 0, uc = 0, vc = 0;
  int32_t count = 0;
  Eigen::Matrix3Xd worldPoints;
  Eigen::Matrix2Xd imagePoints;
  Eigen::Matrix4Xd alphas;  // each point as a weighted sum of the control points
  Eigen::Matrix3Xd cameraPoints;
  Eigen::Matrix<double, 3, 4> worldControl = Eigen::Matrix<double, 3, 4>::Zero(), cameraControl = worldControl;
};
void Face3DPnP_Init(Face3DPnP* solver);
// The identity for less than four points; not a number where the points allow no pose.
Eigen::Matrix4f Face3D_SolvePnP(Face3DPnP* solver, const Eigen::Ref<const Eigen::Matrix3Xf>& points,
                                const Eigen::Ref<const Eigen::Matrix2Xf>& observed, const Face3DCamera& camera);

// log.cpp
void Face3D_Log(const char* format, ...) __attribute__((format(printf, 1, 2)));

namespace face3d {

// pose.cpp
bool initPose(Face3DState* state);
void align2D(Face3DState* state);
void updateContour(Face3DState* state);
void updateLandmarkImportance(Face3DState* state);

// shape.cpp; `lambda` holds the coefficients back.
void fitID(Face3DState* state, float lambda);
void fitExpression(Face3DState* state, float lambda);
void fitCorrection(Face3DState* state);

// fit.cpp
Points PointsOn(const Face3DState& state);
// Squared distances count as if the face were 255 pixels high.
float SizeFactor(const Face3DState& state);

// One landmark before the camera. Residual and slope carry its weight.
struct Sight {
  Eigen::Vector3f point;
  Eigen::Vector2f residual;
  Eigen::Matrix<float, 2, 3> slope;  // how the residual changes with the point
};
Sight See(const Face3DState& state, int landmark, const Eigen::Vector3f& point);

class Clock {
 public:
  double Milliseconds() const {
    const auto passed = std::chrono::steady_clock::now() - start_;
    return static_cast<double>(std::chrono::duration_cast<std::chrono::microseconds>(passed).count()) / 1000;
  }

 private:
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

// Logs at its end how long the step took.
class TimedStep {
 public:
  explicit TimedStep(const char* name) : name_(name) {}
  ~TimedStep() { Face3D_Log("%s costs %lf ms\n", name_, clock_.Milliseconds()); }
  TimedStep(const TimedStep&) = delete;
  TimedStep& operator=(const TimedStep&) = delete;

 private:
  const char* name_;
  Clock clock_;
};

}  // namespace face3d
