// Not there yet.
#include "makeup/regions.h"

Result MK_GetLipMask(MakeupContext*, MkMask*) { return kErrorNotThere; }
