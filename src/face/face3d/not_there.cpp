#include "face/face3d/face3d.h"
#include "platform/result.h"

int32_t Face3D_Create(void*, Face3DState** out) {
  if (out != nullptr) *out = nullptr;
  return kErrorNotThere;
}
int32_t Face3D_Process(Face3DState*, const Face3DCamera*, const float*, const Face3DOptions*, Face3DMesh*, float[12]) {
  return kErrorNotThere;
}
int32_t Face3D_Release(Face3DState**) { return kErrorNotThere; }
