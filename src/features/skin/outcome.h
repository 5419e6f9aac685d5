// One face, eye or spot that cannot be treated does not stop the others.
#pragma once

#include "kit/corvane/outcome.h"

namespace skin {

using corvane::Outcome;

}  // namespace skin
