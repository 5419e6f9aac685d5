// Skin round each face of a video.
#include "features/skinmask/context.h"

Result SkinMask_ProcessVideo(SkinMaskContext*, const SkinMaskImage*, const SkinMaskFaces*, SkinMaskPlane*) {
  return kErrorNotThere;
}
