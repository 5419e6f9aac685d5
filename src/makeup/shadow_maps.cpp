// Not there yet.
#include "makeup/templates.h"

Result MK_PrepareEyeShadowMaps(MakeupContext*, int, const MkTemplate*, const MkImage*) { return kErrorNotThere; }
