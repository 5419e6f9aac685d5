// Pictures that two features need and the library brings along. They live as long as the library.
#pragma once

#include "belvista/belvista.h"
#include "features/gloss/gloss.h"

// Skin gloss: 0 the shadow beside the nose, 1 the light on it.
const GlossTemplate* NoseGloss(int which);
// Eye lighting: textures 1 to 3; the third has a form for mode 0 and one for mode 1.
const ImageDesc* EyeLightTexture(int number, uint32_t mode);
