#include "features/skin/smoothing/skin_soften.h"

const VersionInfo* SkinSoften_GetVersion() { return nullptr; }
int64_t SkinSoften_SetMode(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result SkinSoften_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result SkinSoften_SetColor(CorvaneContext*, uint64_t) { return kErrorNotThere; }
Result SkinSoften_SetGlobalLevel(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result SkinSoften_Process(CorvaneContext*, const EngineImage*, const EngineImage*) { return kErrorNotThere; }
Result SkinSoften_ProcessWithFaceInfo(CorvaneContext*, const EngineImage*, const SkinSoftenFaceInfo*,
                                      const EngineImage*) {
  return kErrorNotThere;
}
