// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* EyeColor_GetVersion() { return nullptr; }
const VersionInfo* ContactLens_GetVersion() { return nullptr; }
Result EyeColor_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeColor_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result EyeColor_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeColor_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result ContactLens_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result ContactLens_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result ContactLens_SetTemplate(MakeupContext*, const MakeupTemplate*, int64_t) { return kErrorNotThere; }
Result ContactLens_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
