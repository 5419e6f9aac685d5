// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* Eyebrow_GetVersion() { return nullptr; }
Result Eyebrow_SetLevels(CorvaneContext*, const int64_t*, const int64_t*) { return kErrorNotThere; }
Result Eyebrow_Process(CorvaneContext*, BK_Image*) { return kErrorNotThere; }
