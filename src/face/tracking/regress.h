// From one face's box to its 226 points: what a work context holds, and the steps that fill it.
//
// Three frames of coordinates: the picture's pixels; a part network's crop; and the working frame, the 256 x 256 face
// crop as the main network sees it, with the face upright. One map leads from the working frame to the picture, for
// the crop's pixels and for the points alike.
#pragma once

#include <cstdint>

#include "face/network.h"
#include "face/pixels.h"
#include "face/tracking/geometry.h"

inline constexpr int32_t kLtCrop = 256, kLtPartCrop = 128;  // the largest part crop
inline constexpr int kLtNetworks = 7;

namespace face {

enum RunKind : uint32_t { kStill = 0, kVideo = 1 };

// The compiled-in numbers that go with the networks. The shapes stand one after the other.
struct ModelData {
  const Point* shapes = nullptr;
  const float* pose = nullptr;  // [3][190]
  explicit operator bool() const { return shapes != nullptr && pose != nullptr; }
};
ModelData LoadModelData();
enum ShapeStart : int32_t {
  kShapeMain = 0,
  kShapeInitial = 226,
  kShapeEye = 255,
  kShapeIris = 279,
  kShapeMouth = 296,
  kShapeNose = 336,
  kShapeBrow = 363,
  kShapePoints = 383,
};

}  // namespace face

// One face at a time. In a video a face stays with its context.
struct LT_WorkContext {
  face::Network nets[kLtNetworks];
  face::ModelData data;
  uint32_t mode = 2;

  // Of the last run.
  face::RunKind kind = face::kStill;
  uint32_t code = 1;
  face::Map to_picture{};  // from the working frame
  face::Point working[226] = {};
  face::Point points[226] = {};  // the result, in the picture's pixels
  float hidden[226] = {};
  float score = 0;  // how sure the main network is that this is a face
  float roll = 0, yaw = 0, pitch = 0;

  // What a video's next frame builds on.
  bool tracking = false;
  int32_t good_frames = 0, lost_frames = 0;  // in a row
  float angle = 0;                           // of the face, beyond its code's quarter turn; radians
  face::Box crop{};
  face::Point history[3][226] = {};  // the last frames' points, newest first
  bool large_pose = false;

  uint8_t face[kLtCrop * kLtCrop];
  uint8_t part[kLtPartCrop * kLtPartCrop];

  face::Network& net(face::Net which) { return nets[static_cast<int>(which) - static_cast<int>(face::Net::kInitial)]; }
};

// 0: found; kLtFaceLost: the context's points are not to be used.
int32_t LT_RegressFace(LT_WorkContext& context, const pixels::View& picture, const face::Box& box, uint32_t code,
                       face::RunKind kind);

namespace face {

void LoseFace(LT_WorkContext& context);

// Places eyes, mouth, nose and brows again, each from a crop of its own.
void RefineParts(LT_WorkContext& context, const pixels::View& picture);

}  // namespace face

// The last steps: crossed lids and lips, points back in the picture, smoothing, the head's angles, and the verdict.
void LT_FixCrossedEyelids(face::Point points[226]);
void LT_FixCrossedLips(face::Point points[226]);
void LT_MapBackAndSmooth(LT_WorkContext& context);
void LT_FinishFace(LT_WorkContext& context);
// Angles from 95 points, whatever their place and size: out[1] yaw, out[2] pitch. All 0 when the points are one.
void LT_PoseRegression(const face::Point points[95], const float* table, float out[3]);
