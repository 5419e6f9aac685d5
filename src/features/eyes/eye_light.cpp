// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* EyeLight_GetVersion() { return nullptr; }
Result EyeLight_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result EyeLight_SetMode(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result EyeLight_SetTextures(CorvaneContext*, const BK_Image*, const BK_Image*, const BK_Image*) {
  return kErrorNotThere;
}
Result EyeLight_Process(CorvaneContext*, const BK_Image*, BK_Image*) { return kErrorNotThere; }
