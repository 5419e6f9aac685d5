// Smooths the bag under an eye in a pyramid: its broad shape at the coarsest level, wrinkles and the bag's rim at the
// middle ones. Fine texture stays.
#pragma once

#include "features/skin/eyebag/eyes.h"

namespace depouch {

// Brightens as well, and never darkens.
Result Depouch_SmoothEyes(TMemHandle memory, const Eyes& eyes, int64_t level, const BK_Image& image);
// Keeps edges, and the brightness.
Result Depouch_SmoothEyesSoft(TMemHandle memory, const Eyes& eyes, int64_t level, const BK_Image& image);

}  // namespace depouch
