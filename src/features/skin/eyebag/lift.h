// Brightens a lens-shaped region below each eye.
#pragma once

#include "features/skin/eyebag/eyes.h"

namespace depouch {

// Weakens `mask` where `luma` is dark: lashes and the eye itself. The mask covers the same part of the picture as
// `luma`, at any smaller size.
Result Depouch_ProtectDarkPixels(TMemHandle memory, const BK_Plane& luma, BK_Plane* mask);

// Both eyes get the lift that suits the darker one. Level 0 to 100.
Result Depouch_LiftEyeRegions(TMemHandle memory, const Eyes& eyes, int64_t level, const BK_Image& image);

}  // namespace depouch
