// The skin of one face: figures from its landmarks say where skin may be, colours from the face itself say what it
// looks like, and a graph cut decides.
#pragma once

#include "skinmask/face.h"

namespace skinmask {

enum class Source : uint8_t { kStill, kVideo };
// 255 on the face's skin, soft values where hair and neck may begin, 0 elsewhere. The mask has the picture's size.
// Stills come in pairs, videos in pairs or as kBgr; kSkinMaskInvalidParameter for others.
Result SkinMask_ComputeFaceMask(TMemHandle memory, const FacePicture& picture, const SkinMaskFace& face, Source source,
                                BK_Plane* mask);

}  // namespace skinmask
