/*
 * Defines the pyramid functions so that they allocate and compute nothing; the Result functions
 * report kErrorNotThere.
 */
#include "kit/pyramid.h"

// The pyramid isn't written to, not even zeroed, so its fields must already be valid before
// anything else reads them.
Result BK_PyrCreate(TMemHandle, BK_Pyramid*, uint32_t, int32_t, int32_t, const BK_Size*, const BK_Border*,
                    const BK_Border*, int32_t, int32_t, int64_t) {
  return kErrorNotThere;
}
void BK_PyrDestroy(TMemHandle, BK_Pyramid*) {}
Result BK_PyrTransferImage(BK_Pyramid*, const BK_Image*, int64_t) { return kErrorNotThere; }
Result BK_PyrBuild(TMemHandle, BK_Pyramid*) { return kErrorNotThere; }
Result BK_PyrBuildPlane(TMemHandle, BK_PyrPlane*, void*) { return kErrorNotThere; }
Result BK_PyrCollapsePlane(TMemHandle, BK_PyrPlane*) { return kErrorNotThere; }
Result BK_PyrExpandAddInto(TMemHandle, const BK_PyrLevel*, const BK_PyrLevel*, const BK_PyrLevel*) {
  return kErrorNotThere;
}
BK_Buffer BK_PyrLevelView(const BK_PyrLevel*) { return {}; }
