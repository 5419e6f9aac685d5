// Lays a brow template onto a face: mirror it, make it a region, warp it by three pairs of points.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "makeup/regions.h"
#include "platform/memory.h"
#include "platform/result.h"

// Left and right exchanged; both planes have the same size.
Result BK_PlaneMirrorCopy(const BK_Plane* source, BK_Plane* destination);
// A region of zeros. Free it with BK_BrowPlaneFree.
Result BK_AllocRegion(TMemHandle memory, kit::Point left_top, kit::Point right_bottom, MkMask* out);
void BK_BrowPlaneFree(TMemHandle memory, MkMask* region);
// A view of the plane's pixels at (0, 0).
MkMask BK_PlaneToRegion(const BK_Plane* plane);
// `out` is allocated here.
Result BK_AffineWarpRegion(TMemHandle memory, const MkMask* source, const kit::Point from[3], const kit::Point to[3],
                           MkMask* out);
