#include "features/skin/tone/skin_tone.h"

const VersionInfo* SkinTone_GetVersion() { return nullptr; }
Result SkinTone_SetParams(CorvaneContext*, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, int64_t, int64_t) {
  return kErrorNotThere;
}
Result SkinTone_Process(CorvaneContext*, const EngineImage*) { return kErrorNotThere; }
Result SkinTone_SetAutoParams(CorvaneContext*, const int64_t*, int64_t, int64_t, int64_t, int64_t, int64_t) {
  return kErrorNotThere;
}
Result SkinTone_ProcessAuto(CorvaneContext*, const EngineImage*) { return kErrorNotThere; }
