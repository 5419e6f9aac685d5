// How eye lighting follows the light. The door is in eyes.h.
#pragma once

#include <cstdint>

namespace eyes {

// The share of the light that an iris of this mean luma gets on video: dark ones less. It moves halfway from the last
// one, which is negative when there was none.
float NextGain(int32_t luma, float last);

}  // namespace eyes
