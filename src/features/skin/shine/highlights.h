// Finds the highlights on one face's skin and takes the shine off them.
#pragma once

#include "corvane/corvane.h"

namespace shine {

// `skin` covers the whole picture at a whole fraction of its size. `landmarks` (122 points) keep the mouth out; null:
// unknown. Larger `strength` treats larger regions at once.
Result AntiShine_ProcessFace(TMemHandle memory, const BK_Image& image, const BK_Plane& skin,
                             const float (*landmarks)[2], int64_t level, int64_t strength);

}  // namespace shine
