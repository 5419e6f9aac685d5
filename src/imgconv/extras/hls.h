// Hue, saturation and lightness, a byte each. Hue runs through 255 steps from red (0) over green (85) to blue (170);
// greys have hue 170, and hues just below red become 0. Nothing in the library calls these.
//
// Image routines: 0; -1 a null buffer; -2 a side below 3. Pitches are in bytes.
#pragma once

#include <cstdint>

void CVT_BgrToHls(uint8_t b, uint8_t g, uint8_t r, uint8_t* out);
void CVT_BgrToHls8(const uint8_t* bgr, uint8_t* out);  // 8 pixels
void CVT_ChannelsToHls8(uint8_t* out, const uint8_t b[8], const uint8_t g[8], const uint8_t r[8]);

int32_t CVT_BgrImageToHls(const uint8_t* source, uint8_t* destination, uint32_t height, uint32_t width,
                          uint32_t source_pitch, uint32_t destination_pitch);
// 16-bit words with red (0x105) or blue (0x101) in the upper five bits, widened by zeros.
int32_t CVT_Rgb565ToHls(const uint16_t* source, uint8_t* destination, uint32_t height, uint32_t width,
                        uint32_t source_pitch, uint32_t destination_pitch);
int32_t CVT_Bgr565ToHls(const uint16_t* source, uint8_t* destination, uint32_t height, uint32_t width,
                        uint32_t source_pitch, uint32_t destination_pitch);
int32_t CVT_Yuv420ToHls(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint32_t width, uint32_t height,
                        uint8_t* destination, uint32_t y_pitch, uint32_t chroma_pitch, uint32_t destination_pitch);
