#include "features/skin/tone/foundation.h"

const VersionInfo* Foundation_GetVersion() { return nullptr; }
Result Foundation_SetParams(CorvaneContext*, uint32_t, const int64_t*, uint32_t) { return kErrorNotThere; }
Result Foundation_Process(CorvaneContext*, const EngineImage*) { return kErrorNotThere; }
