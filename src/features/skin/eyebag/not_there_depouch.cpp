#include "features/skin/eyebag/depouch.h"

const VersionInfo* Depouch_GetVersion() { return nullptr; }
Result Depouch_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result Depouch_SetModes(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result Depouch_Process(CorvaneContext*, const EngineImage*, const EngineImage*) { return kErrorNotThere; }
const VersionInfo* LyingSilkworm_GetVersion() { return nullptr; }
Result LyingSilkworm_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result LyingSilkworm_Process(CorvaneContext*, const EngineImage*, const EngineImage*) { return kErrorNotThere; }
