// What masks round faces remember from frame to frame.
#pragma once

#include "kit/image.h"

namespace skinmask {

struct VideoState {};

}  // namespace skinmask
