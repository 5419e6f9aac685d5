#include "features/skin/tone/skin_tone.h"

Result SkinTone_SetAutoParams(CorvaneContext*, const int64_t*, int64_t, int64_t, int64_t, int64_t, int64_t) {
  return kErrorNotThere;
}
Result SkinTone_ProcessAuto(CorvaneContext*, const EngineImage*) { return kErrorNotThere; }
