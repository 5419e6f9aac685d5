// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* PupilLine_GetVersion() { return nullptr; }
Result PupilLine_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result PupilLine_Process(CorvaneContext*, const BK_Image*, BK_Image*) { return kErrorNotThere; }
