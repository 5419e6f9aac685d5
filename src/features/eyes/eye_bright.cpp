// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* EyeBright_GetVersion() { return nullptr; }
Result EyeBright_SetLevels(CorvaneContext*, const int64_t*, const int64_t*, const int64_t*) { return kErrorNotThere; }
Result EyeBright_Process(CorvaneContext*, const BK_Image*, BK_Image*) { return kErrorNotThere; }
