// Every number that stands for a pixel format. Each module counts in its own way; pixels/formats.h says which of the
// numbers mean the same pixels.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

// In a caller's ImageDesc, beside BelvistaPixelFormat.
inline constexpr uint32_t kFormatYuvPacked = 0x401;   // bytes Y, U, V a pixel
inline constexpr uint32_t kFormatYvyu = 0x502;        // packed 4:2:2, bytes Y, V, Y, U
inline constexpr uint32_t kFormatUyvy = 0x503;        // packed 4:2:2, bytes U, Y, V, Y
inline constexpr uint32_t kFormatVyuy = 0x504;        // packed 4:2:2, bytes V, Y, U, Y
inline constexpr uint32_t kFormatYvyuTurned = 0x506;  // packed 4:2:2, bytes Y1, V, Y0, U
inline constexpr uint32_t kFormatYvu444 = 0x608;      // planes Y, V, U, full chroma
inline constexpr uint32_t kFormatNv16 = 0x803;        // plane Y, then pairs U, V for every row
inline constexpr uint32_t kFormatY8U4V4 = 0xB03;      // packed 4:2:2, 8 pixels in 16 bytes: 8 Y, 4 U, 4 V
inline constexpr uint32_t kFormatGrey16 = 0xC02;      // 16-bit samples

// In a BK_Image. 4:2:2 and 4:2:0 pictures have an even width, 4:2:0 pictures an even height; where a side is odd all
// the same, the last column or row uses the last chroma sample there is.
enum BK_PixelFormat : uint32_t {
  kKitGrey = 0x10000011,
  kKitYuv = 0x13,               // bytes Y, U, V
  kKitRgb = 0x400013,           // bytes R, G, B
  kKitBgr = 0x500013,           // bytes B, G, R: what colours are worked on in
  kKitRgb565 = 0x1400013,       // 16 bits, red in the upper five
  kKitYuyv = 0x20000013,        // 4:2:2, bytes Y0, U, Y1, V
  kKitUyvy = 0x21000013,        // 4:2:2, bytes U, Y0, V, Y1
  kKitY8U4V4 = 0x22000013,      // 4:2:2, 8 pixels in 16 bytes: 8 Y, 4 U, 4 V
  kKitYyuv = 0x23000013,        // 4:2:2, bytes Y0, Y1, U, V
  kKitYvyuTurned = 0x24000013,  // 4:2:2, bytes Y1, V, Y0, U
  kKitI444 = 0x10000013,        // planes Y, U, V, all of full size
  kKitBgrPlanes = 0x10500013,   // planes B, G, R
  kKitI422 = 0x30000013,        // planes Y, U, V, chroma half as wide
  kKitNv16 = 0x35000013,        // plane Y, then pairs U, V for every row
  kKitI420 = 0x50000013,        // planes Y, U, V, chroma half as wide and half as high
  kKitNv12 = 0x51000013,        // plane Y, then pairs U, V, 4:2:0
  kKitNv21 = 0x52800013,        // plane Y, then pairs V, U, 4:2:0
};

// In an MkImage, the makeup engine's picture.
enum MK_PixelFormat : uint32_t {
  MK_FMT_GREY = 0x10100011,
  MK_FMT_PLANES2 = 0x10100012,  // 2 to 4 planes of the picture's size: layers of a template
  MK_FMT_PLANES3 = 0x10100013,
  MK_FMT_PLANES4 = 0x10100014,
  MK_FMT_YUV24 = 0x200013,              // bytes Y, U, V
  MK_FMT_PACKED6 = 0x600013,            // bytes R, G, B
  MK_FMT_PACKED7 = 0x700013,            // bytes B, G, R
  MK_FMT_RGB16 = 0x1600013,             // 16 bits, red in the upper five
  MK_FMT_PACKED7_ALPHA = 0x70700014,    // plane of three bytes a pixel, then a plane of alpha
  MK_FMT_PACKED7_ALPHA_5 = 0x70700015,  // lies in memory like MK_FMT_PACKED7_ALPHA
  MK_FMT_YUYV = 0x21200013,
  MK_FMT_UYVY = 0x22200013,
  MK_FMT_Y8U4V4 = 0x23200013,
  MK_FMT_YYUV = 0x24200013,
  MK_FMT_YVYU_R = 0x25200013,  // bytes Y1, V, Y0, U
  MK_FMT_I422 = 0x30200013,
  MK_FMT_NV16 = 0x36200013,
  MK_FMT_I420 = 0x50200013,
  MK_FMT_NV12 = 0x51200013,
  MK_FMT_NV21 = 0x52200013,
  MK_FMT_I444 = 0x10200013,
};

// In a SkinMaskImage.
enum SkinMaskFormat : int32_t {
  kSkinMaskBgr = 16,     // bytes B, G, R; the component's own working images only
  kSkinMaskYuv444 = 18,  // bytes Y, U, V; colour table on still images only
  kSkinMaskYuyv = 33,    // bytes Y0, U, Y1, V
  kSkinMaskNv21 = 48,    // 4:2:0, pairs V, U
  kSkinMaskNv12 = 49,    // 4:2:0, pairs U, V
  kSkinMaskI420 = 50,    // 4:2:0, three planes
  kSkinMaskNv16 = 64,    // 4:2:2, pairs U, V
  kSkinMaskI422 = 65,    // 4:2:2, three planes
};
