// Conversion between pixel formats, with full-range BT.601 colours in 15-bit fixed point everywhere.
#pragma once

#include "kit/image.h"

// Converts into the destination's pixels; both have the same size. One side is kKitBgr, except for kKitYuv with
// kKitBgrPlanes (both ways) and kKitRgb to kKitRgb565. kErrorUnsupportedFormat for any other pair. For the
// way between a frame and kKitYuv see BK_DownscaleImage with factors 1 and 1.
Result BK_ConvertImage(const BK_Image* source, const BK_Image* destination);

// One colour: 0x00YYUUVV and 0x00RRGGBB.
void BK_YuvToRgb(uint32_t yuv, uint32_t* rgb);
void BK_RgbToYuv(uint32_t rgb, uint32_t* yuv);
// Hue in bits 16 to 23, saturation in 8 to 15, intensity in 0 to 7.
uint32_t BK_RgbToHsi(uint32_t rgb);
uint32_t BK_HsiToRgb(uint32_t hsi);

// Three planes at a time: Y, U, V and B, G, R.
Result BK_YuvPlanesToRgbPlanes(const BK_Buffer yuv[3], BK_Buffer bgr[3]);
Result BK_RgbPlanesToYuvPlanes(const BK_Buffer bgr[3], BK_Buffer yuv[3]);

// From rows of kKitYuv: about 256 * green / red, 255 where green is not below red.
void BK_GreenRedRatioMap(const uint8_t* yuv, int32_t pitch, uint8_t* destination, int32_t destination_pitch,
                         uint32_t width, int64_t height);
