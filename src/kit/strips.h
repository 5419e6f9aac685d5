// Pictures in any format as strips of planar components, and back: how conversions read and write.
#pragma once

#include "kit/layout.h"
#include "kit/rows.h"

namespace kit {

// `count` pixels of row y from x on, x a multiple of 8: R, G, B or Y, U, V, chroma repeated for every pixel.
void LoadStrip(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, Strip* strip);
// Luma for each pixel and a chroma sample for every two. False, and nothing loaded, where pixels don't come in such
// pairs; then LoadStrip does.
bool LoadShared(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, uint8_t* luma, SharedChroma* chroma);
// Into formats whose pixels share nothing.
void StoreStrip(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, const Strip& strip);
// Into formats whose pixels share chroma: luma for each pixel of row y, a chroma sample for every two.
void StoreShared(const pixels::View& pixels, int64_t x, int64_t y, int64_t count, const uint8_t* luma,
                 const SharedChroma& chroma);

}  // namespace kit
