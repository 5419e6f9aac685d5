// The roll of the lower lid: a bright band along it and a shadow below.
#pragma once

#include "features/skin/eyebag/eyes.h"

namespace depouch {

Result LyingSilkworm_ProcessFace(TMemHandle memory, const Eyes& eyes, int64_t level, const BK_Image& image);

}  // namespace depouch
