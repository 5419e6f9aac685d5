// Not there yet.
#include "makeup/templates.h"

Result MK_PrepareEyeTemplateMasks(MakeupContext*, int, int64_t) { return kErrorNotThere; }
