// Where eyes and mouth of one face are, as masks. Makeup, skin masks and the skin features ask for them.
#pragma once

#include <cstdint>

#include "kit/mk_image.h"

struct MakeupContext;

// Loads one face's 122 landmarks (x, y in image pixels); the masks below are of that face and stay the engine's.
Result MK_SetFaceLandmarks(MakeupContext* context, const float (*points)[2], int64_t count);
Result MK_GetEyeMasks(MakeupContext* context, MkMask* first, MkMask* second);
Result MK_GetMouthMask(MakeupContext* context, MkMask* mouth);
