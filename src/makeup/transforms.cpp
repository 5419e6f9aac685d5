// Not there yet.
#include "makeup/transforms.h"

BK_Point MK_TransformPoint(int64_t, int64_t, const MkFixedTransform&) { return {}; }
BK_Point MK_InverseTransformPoint(int64_t, int64_t, const MkFixedTransform&) { return {}; }
MkRect MK_TransformRectBounds(const MkRect& rect, const MkFixedTransform&) { return rect; }
Result MK_RotatePlane(TMemHandle, const MkPlane*, const MkFixedTransform&, OwnedPlane*) { return kErrorNotThere; }
Result MK_RotateImage(TMemHandle, MkImage*, int64_t, int64_t, uint32_t) { return kErrorNotThere; }
int64_t MK_MeanEyeLuma(const MkImage*, const MkMask*, const MkFixedTransform&) { return 0; }
