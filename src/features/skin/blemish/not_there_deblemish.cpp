#include "features/skin/blemish/deblemish.h"

const VersionInfo* Deblemish_GetVersion() { return nullptr; }
Result Deblemish_SetStrength(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result Deblemish_SetSensitivity(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result Deblemish_SetRefineFlag(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result Deblemish_SetRegionFlag(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result Deblemish_SetQuickMode(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result Deblemish_Process(CorvaneContext*, const EngineImage*, const EngineImage*) { return kErrorNotThere; }
