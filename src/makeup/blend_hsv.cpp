// Not there yet.
#include "makeup/blend.h"
#include "makeup/blend_modes.h"

void makeup::BlendHsv(const pixels::View&, const MkRect&, const MkMask&, uint32_t, int64_t) {}
uint32_t MK_RgbToHsv(uint32_t) { return 0; }
uint32_t MK_HsvToRgb(uint32_t) { return 0; }
