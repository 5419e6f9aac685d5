#include "features/salon/salon.h"

const VersionInfo* Dulcamar_GetVersion() { return nullptr; }
Result Dulcamar_Create(TMemHandle, Dulcamar_Handle** out) {
  if (out != nullptr) *out = nullptr;
  return kErrorNotThere;
}
void Dulcamar_Destroy(Dulcamar_Handle*) {}
Result Dulcamar_SetLevel(Dulcamar_Handle*, int64_t) { return kErrorNotThere; }
Result Dulcamar_Process(Dulcamar_Handle*, const ImageDesc*, const ImageDesc*, const void*, int64_t,
                        const Dulcamar_LandmarkSet*, const Dulcamar_EyeDiscs*, const ImageDesc*, const uint8_t*,
                        int64_t) {
  return kErrorNotThere;
}
