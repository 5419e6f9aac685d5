// What lipstick and lip beauty share.
#pragma once

#include "makeup/context.h"

namespace makeup {

// The face's lip mask as far as it lies in the frame, as a copy. Without data when the lips are outside.
Result CopyLipMask(MakeupContext* context, const MkImage& frame, OwnedMask* out);

}  // namespace makeup
