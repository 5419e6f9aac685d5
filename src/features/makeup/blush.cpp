// Not there yet.
#include "features/makeup/makeup.h"

const VersionInfo* Blush_GetVersion() { return nullptr; }
Result Blush_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Blush_SetLevels(MakeupContext*, const int64_t*, int64_t) { return kErrorNotThere; }
Result Blush_SetColors(MakeupContext*, const uint32_t*, int64_t) { return kErrorNotThere; }
Result Blush_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result Blush_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
