#include "api/face_fits.h"

#include <algorithm>

#include "face/face3d/face3d.h"
#include "platform/result.h"

namespace {

template <typename T>
bool Keep(const T* from, int32_t count, MemBlock<T>* to) {
  *to = {};
  if (count < 1) return true;
  *to = MemBlock<T>(nullptr, count);
  if (*to) std::copy_n(from, count, to->get());
  return static_cast<bool>(*to);
}

int32_t Fit(Face3DState* state, const ImageDesc& picture, const float (*points)[2], FaceFit* fit) {
  const float focal = static_cast<float>(picture.width + picture.height) / 2;
  const float x = static_cast<float>(picture.width) / 2, y = static_cast<float>(picture.height) / 2;
  const Face3DCamera camera = {picture.width, picture.height, focal, focal, x, y, {}};
  constexpr Face3DOptions kOptions = {1, 5, 0};
  Face3DMesh mesh = {};
  *fit = {};
  const int32_t result = Face3D_Process(state, &camera, points[0], &kOptions, &mesh, fit->pose);
  if (result == kErrorNoMemory) return result;  // else a rejected fit, which leaves the mesh empty
  const float matrix[9] = {focal, 0, x, 0, focal, y, 0, 0, 0};
  std::copy_n(matrix, 9, fit->camera);
  const bool kept = Keep(mesh.vertices, mesh.vertexCount * 3, &fit->vertices) &&
                    Keep(mesh.triangles, mesh.triangleCount * 3, &fit->triangles);
  return kept ? kOk : kErrorNoMemory;
}

}  // namespace

int32_t FitFaces3D(const ImageDesc& picture, const EngineFaceList& faces, const float (*points)[154][2],
                   FaceFit fits[10]) {
  if (faces.count < 1) return 1;
  Face3DState* state = nullptr;
  int32_t result = Face3D_Create(nullptr, &state);
  for (int i = 0; result == kOk && i < faces.count; ++i) result = Fit(state, picture, points[i], &fits[i]);
  if (state != nullptr) Face3D_Release(&state);
  return result;
}
