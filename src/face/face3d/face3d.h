// Fits a 3D head to one face's landmarks: pose, identity and expression.
//
// Order: Face3D_Create, Face3D_Process for each face, Face3D_Release. One thread at a time for each state.
#pragma once

#include <cstdint>

struct Face3DState;

struct Face3DCamera {
  int32_t width, height;
  float fx, fy, cx, cy;  // pixels
  float reserved[5];
};

struct Face3DOptions {
  int64_t enableExpression;
  int32_t iterations;
  int64_t enableCorrection;
};

// Points into the state, until its next fit.
struct Face3DMesh {
  int32_t vertexCount, triangleCount;
  const float* vertices;     // x, y, z
  const int32_t* triangles;  // three vertex numbers each
};

// Beside kOk, kErrorGeneral for a null pointer and kErrorNoMemory.
inline constexpr int32_t kFace3DNoModel = -101;
inline constexpr int32_t kFace3DForeignMemory = -102;  // `memory` must be null
inline constexpr int32_t kFace3DRejected = -103;       // no head fits; mesh and pose stay as they were

int32_t Face3D_Create(void* memory, Face3DState** out);
// `landmarks`: the first 120 of a face's points, x and y in pixels. `pose`: three rows of the rotation, each followed
// by its part of the translation, from the mesh (x to the right, y up, z to the viewer) to the camera (x to the right,
// y down, z away).
int32_t Face3D_Process(Face3DState* state, const Face3DCamera* camera, const float* landmarks,
                       const Face3DOptions* options, Face3DMesh* mesh, float pose[12]);
int32_t Face3D_Release(Face3DState** state);
