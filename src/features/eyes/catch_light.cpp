// Not there yet.
#include "features/eyes/eyes.h"

const VersionInfo* CatchLight_GetVersion() { return nullptr; }
Result CatchLight_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result CatchLight_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result CatchLight_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
