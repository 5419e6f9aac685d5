// The hair texture of brow enhancement. The door is in eyes.h.
#pragma once

#include <cstdint>

namespace eyes {

// How strongly hair is drawn, 0 to 70, on a face of this mean luma: dark photos lose it most.
int64_t TextureStrength(uint32_t brightness);

}  // namespace eyes
