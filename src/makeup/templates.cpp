// Not there yet.
#include "makeup/templates.h"

Result MK_BuildTemplateMask(TMemHandle, const MkMask*, const MkPoint*, const MkPoint*, OwnedMask*, int, uint8_t,
                            int64_t) {
  return kErrorNotThere;
}
Result MK_MergeMask(TMemHandle, const MkMask*, const MkCoordMap*, int, uint8_t, OwnedMask*) { return kErrorNotThere; }
