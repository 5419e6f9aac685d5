// 3D heads fitted to the faces of a still picture. No object uses them yet; skin smoothing can (SkinSoftenFaceInfo).
#pragma once

#include "api/face_analysis.h"
#include "belvista/belvista.h"
#include "platform/memory.h"

struct FaceFit {
  MemBlock<float> vertices;     // x, y, z; empty when the fit was rejected
  MemBlock<int32_t> triangles;  // three vertex numbers each
  float pose[12] = {};
  float camera[9] = {};  // focal length f and centre c: f, 0, cx, 0, f, cy, 0, 0, 0
};

// 0: done; 1: no face has landmarks; kErrorNoMemory; or the fitting module's code when it cannot start.
int32_t FitFaces3D(const ImageDesc& picture, const EngineFaceList& faces, const float (*points)[154][2],
                   FaceFit fits[10]);
