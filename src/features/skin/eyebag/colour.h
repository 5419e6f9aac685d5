// Draws the colour under an eye towards a lighter, paler form of the cheek's.
#pragma once

#include "features/skin/eyebag/eyes.h"

namespace depouch {

Result Depouch_ColourCorrectEyes(TMemHandle memory, const Eyes& eyes, int64_t level, const BK_Image& image);

}  // namespace depouch
