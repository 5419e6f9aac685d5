// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* EyeLash_GetVersion() { return nullptr; }
const VersionInfo* EyeLiner_GetVersion() { return nullptr; }
Result EyeLiner_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLiner_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result EyeLiner_SetLowerEnabled(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLiner_SetUpperTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLiner_SetLowerTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLiner_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result EyeLash_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLash_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result EyeLash_SetLowerEnabled(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLash_SetUpperTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLash_SetLowerTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLash_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
