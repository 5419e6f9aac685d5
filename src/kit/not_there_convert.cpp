#include "kit/convert.h"

Result BK_ConvertImage(const BK_Image*, const BK_Image*) { return kErrorNotThere; }
void BK_YuvToRgb(uint32_t, uint32_t*) {}
void BK_RgbToYuv(uint32_t, uint32_t*) {}
uint32_t BK_RgbToHsi(uint32_t) { return {}; }
uint32_t BK_HsiToRgb(uint32_t) { return {}; }
Result BK_YuvPlanesToRgbPlanes(const BK_Buffer[3], BK_Buffer[3]) { return kErrorNotThere; }
Result BK_RgbPlanesToYuvPlanes(const BK_Buffer[3], BK_Buffer[3]) { return kErrorNotThere; }
void BK_GreenRedRatioMap(const uint8_t*, int32_t, uint8_t*, int32_t, uint32_t, int64_t) {}
