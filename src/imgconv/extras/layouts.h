// Resizers that also change the layout, and those for packed pixels. Nothing in the library calls them.
//
// But for the first four, positions are fixed-point numbers that start at the first source sample: column x of the
// destination takes its left tap at x * source / destination, cut down. Luma and packed pixels are bilinear and
// truncated, chroma takes the nearest pair. At the far edge the last sample counts alone, so that an equal size is a
// copy.
//
// Results: 0; -1 a null pointer; -2 a work area too small, or a size or format that is refused; then nothing is
// written. Bytes of work area a destination column stand behind each name; the fixed-point ones only check it.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"

// Semi-planar 4:2:0 by the nearest sample: RSZ_ResizeSemiPlanarRowsNearest for all rows. 12.
int32_t RSZ_ResizeSemiPlanarNearest(void* work, int32_t work_size, const ImageDesc* source,
                                    const ImageDesc* destination);
// Planar 4:2:0 as RSZ_ResizeSemiPlanar. A chroma pitch of 0 means half the luma pitch. 12.
int32_t RSZ_ResizePlanar420(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination);

// Semi-planar to planar 4:2:0, luma as RSZ_ResizePlaneBilinear. Each pair's second byte goes to `first_chroma` and its
// first to `second_chroma` (VU, 11), or the other way round (UV, 10). Sides of 3 or more.
int32_t RSZ_ResizeSemiPlanarToPlanarVU(void* work, int32_t work_size, const uint8_t* luma, int32_t luma_pitch,
                                       const uint8_t* chroma, int32_t chroma_pitch, int32_t source_width,
                                       int32_t source_height, uint8_t* luma_out, int32_t luma_out_pitch,
                                       uint8_t* first_chroma, int32_t first_pitch, uint8_t* second_chroma,
                                       int32_t second_pitch, int32_t width, int32_t height);
int32_t RSZ_ResizeSemiPlanarToPlanarUV(void* work, int32_t work_size, const uint8_t* luma, int32_t luma_pitch,
                                       const uint8_t* chroma, int32_t chroma_pitch, int32_t source_width,
                                       int32_t source_height, uint8_t* luma_out, int32_t luma_out_pitch,
                                       uint8_t* first_chroma, int32_t first_pitch, uint8_t* second_chroma,
                                       int32_t second_pitch, int32_t width, int32_t height);

// Semi-planar 4:2:0 in steps of 1/256; each chroma plane follows its luma plane in the same buffer. 9.
int32_t RSZ_ResizeSemiPlanarQ8(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                               int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                               int32_t height, int32_t pitch);
// 0x802 to 0x501 (an even source), 0x802 to 0x803, and 0x501 to 0x803, which checks the formats. 9, 9, 10.
int32_t RSZ_ResizeSemiPlanarToPacked422(const ImageDesc* source, const ImageDesc* destination, void* work,
                                        int32_t work_size);
int32_t RSZ_ResizeSemiPlanarTo422(void* work, int32_t work_size, const ImageDesc* source, const ImageDesc* destination);
int32_t RSZ_ResizePacked422ToSemiPlanar(void* work, int32_t work_size, const ImageDesc* source,
                                        const ImageDesc* destination);

// From packed 4:2:2, bytes Y, U, Y, V: to planes with chroma of full or half height (9; the latter from sides of 3 on),
// to the same layout (16), and to luma alone (12).
int32_t RSZ_ResizePacked422ToPlanar422(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                       int32_t source_height, int32_t source_pitch, uint8_t* y, uint8_t* u, uint8_t* v,
                                       int32_t width, int32_t height, int32_t y_pitch, int32_t u_pitch,
                                       int32_t v_pitch);
int32_t RSZ_ResizePacked422ToPlanar420(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                       int32_t source_height, int32_t source_pitch, uint8_t* y, uint8_t* u, uint8_t* v,
                                       int32_t width, int32_t height, int32_t y_pitch, int32_t u_pitch,
                                       int32_t v_pitch);
int32_t RSZ_ResizePacked422(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                            int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                            int32_t height, int32_t pitch);
int32_t RSZ_ResizePacked422ToGrey(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                  int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                                  int32_t height, int32_t pitch);

// Pixels of 3 bytes (16) and of 4 (20, sides of 3 or more); a rectangle of the source, bilinear (20) and nearest (2).
int32_t RSZ_Resize24Bilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                             int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                             int32_t height, int32_t pitch);
int32_t RSZ_Resize32Bilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                             int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                             int32_t height, int32_t pitch);
int32_t RSZ_Resize32RectBilinear(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                 int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                                 int32_t height, int32_t pitch, int32_t rect_x, int32_t rect_y, int32_t rect_width,
                                 int32_t rect_height);
int32_t RSZ_Resize32RectNearest(void* work, int32_t work_size, const uint8_t* source, int32_t source_width,
                                int32_t source_height, int32_t source_pitch, uint8_t* destination, int32_t width,
                                int32_t height, int32_t pitch, int32_t rect_x, int32_t rect_y, int32_t rect_width,
                                int32_t rect_height);

// Packed 4:2:2 to three planes, from every second row and every fourth pixel: its luma, U and V. A rectangle takes its
// own part of the source, from an even column on. The other form keeps two luma samples and one chroma pair of each
// four pixels, of `columns` source pixels a row; its planes have no gaps.
int32_t RSZ_DecimatePacked422(const uint8_t* source, int32_t source_pitch, int32_t source_width, int32_t source_height,
                              uint8_t* y, int32_t y_pitch, uint8_t* u, int32_t u_pitch, uint8_t* v, int32_t v_pitch,
                              const FaceRect* rectangle);
int32_t RSZ_DecimatePacked422Half(const uint8_t* source, int32_t source_pitch, int32_t width, int32_t height,
                                  uint8_t* y, uint8_t* u, uint8_t* v, int32_t columns);

// 0x304 to 0x204.
int32_t RSZ_Pack32To24(const ImageDesc* source, const ImageDesc* destination);
