// Faces as lit meshes: how bright each part would be on even skin. Guides smoothing so that the face keeps its form.
#pragma once

#include "corvane/corvane.h"
#include "features/skin/smoothing/skin_soften.h"

namespace skin_soften {

// Fills `shading` (128 where there is no face) and `features`, the weight of the shading: high beside the faces and on
// eyes and mouth, low on skin. Both planes have one size, 1/scale of the picture. Every face has a record and 122
// landmarks.
Result SkinSoften_BuildFaceMask(CorvaneContext* context, const SkinSoftenFaceInfo* faces, int64_t scale,
                                BK_Plane* shading, BK_Plane* features);

// Whether there are meshes at all.
bool HasMeshes(const SkinSoftenFaceInfo* faces);

}  // namespace skin_soften
