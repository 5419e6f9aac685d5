/*
 * Defines the layout functions with bodies that do no work: lookups return null, sizes and pixel
 * reads are 0, and WritePixel drops the value it is given.
 */
#include "kit/layout.h"

namespace kit {
const Layout* LayoutOf(uint32_t) { return {}; }
const Layout* LayoutOfEngineNumber(int32_t) { return {}; }
const Layout* LayoutOfMakeupCode(uint32_t) { return {}; }
const Layout* LayoutOfCallerCode(uint32_t) { return {}; }
Pixels PixelsOf(const BK_Image&) { return {}; }
int64_t RowBytes(const Layout&, int, int64_t) { return {}; }
int64_t Rows(const Layout&, int, int64_t) { return {}; }
uint32_t ReadPixel(const Pixels&, int64_t, int64_t) { return {}; }
void WritePixel(const Pixels&, int64_t, int64_t, uint32_t) {}
}  // namespace kit
