// Not there yet.
#include "features/makeup/makeup.h"

const VersionInfo* Lip_GetLipBeautyVersion() { return nullptr; }
Result Lip_SetBeautyLevels(MakeupContext*, int64_t, int64_t) { return kErrorNotThere; }
Result Lip_ProcessLipBeauty(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
