// The less common ways to bring a template onto a face, for MK_BuildTemplateMask.
#pragma once

#include "makeup/context.h"

namespace makeup {

// Spreads each pixel of the template over the four that it falls between. `onto_face` leads from the template to the
// picture. Pixels that get nothing stay as they are.
Result Spread(TMemHandle memory, const MkMask& shape, const float onto_face[6], MkMask* out);

}  // namespace makeup
