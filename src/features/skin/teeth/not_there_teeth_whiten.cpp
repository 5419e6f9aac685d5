#include "features/skin/teeth/teeth_whiten.h"

const VersionInfo* TeethWhiten_GetVersion() { return nullptr; }
Result TeethWhiten_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result TeethWhiten_Process(CorvaneContext*, const EngineImage*, const EngineImage*) { return kErrorNotThere; }
