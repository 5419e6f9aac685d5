// Not there yet.
#include "features/makeup/makeup.h"

const VersionInfo* EyeShadow_GetVersion() { return nullptr; }
Result EyeShadow_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetLevels(MakeupContext*, const int64_t*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetLevels2(MakeupContext*, const int64_t*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetLevel3(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetColors(MakeupContext*, const uint32_t*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetOption(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeShadow_SetTemplate2(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeShadow_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
