// Not there yet.
#include "features/eyes/eyes.h"

Result DoubleEyelid_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result DoubleEyelid_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result DoubleEyelid_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
