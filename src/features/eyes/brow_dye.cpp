// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* BrowDye_GetVersion() { return nullptr; }
Result BrowDye_SetParams(CorvaneContext*, const uint32_t*, const int64_t*) { return kErrorNotThere; }
Result BrowDye_Process(CorvaneContext*, BK_Image*) { return kErrorNotThere; }
