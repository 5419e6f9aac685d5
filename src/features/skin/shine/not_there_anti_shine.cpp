#include "features/skin/shine/anti_shine.h"

const VersionInfo* AntiShine_GetVersion() { return nullptr; }
Result AntiShine_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result AntiShine_SetStrength(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result AntiShine_Process(CorvaneContext*, const EngineImage*, const EngineImage*) { return kErrorNotThere; }
