// Cuts a square grey crop out of a picture, turned and scaled.
#pragma once

#include <cstdint>

#include "face/pixels.h"
#include "face/tracking/geometry.h"

// `to_picture` takes the crop's pixels to the picture's; it is a similarity, only its first two numbers and its shifts
// are read. Between pixels it interpolates; where the crop is much smaller than its source it takes means of 3 x 3 or
// 5 x 5 samples. Crop pixels whose samples would leave the picture become 0. An unread format gives 0 everywhere.
// `mask`, as large as the crop, may be null: it gets 250 for every pixel that lies in the picture, else 0.
void LT_WarpGrey(uint8_t* crop, int32_t side, const pixels::View& picture, const face::Map& to_picture,
                 uint8_t* mask = nullptr);

// True when the mean of every eighth pixel is below 70.
bool LT_IsDark(const uint8_t* pixels, int32_t count);

namespace face {

void Brighten(uint8_t* pixels, int32_t count);

}  // namespace face
