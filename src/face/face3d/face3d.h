// Fits a 3D head to one face's landmarks: pose, identity and expression.
//
// Order: Face3D_Create, Face3D_Process for each face, Face3D_Release.
//
// Not there yet: Face3D_Create answers kErrorNotThere and gives no state.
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

int32_t Face3D_Create(void* memory, Face3DState** out);
int32_t Face3D_Process(Face3DState* state, const Face3DCamera* camera, const float* landmarks,
                       const Face3DOptions* options, Face3DMesh* mesh, float pose[12]);
int32_t Face3D_Release(Face3DState** state);
