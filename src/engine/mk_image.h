// Pictures in the makeup engine's numbering: memory, copies, single pixels, drawing. For looking at what the engine
// knows of a picture; no feature needs them.
//
// The format's bits say how a picture lies in memory: samples a pixel (0 to 3), bytes a sample (4 to 7), variant (24 to
// 27), planar (28), chroma half as wide (29 to 31: 1) or half as wide and high (2). Pitches count samples. Results: 0,
// kErrorUnsupportedFormat, kErrorNoMemory, kErrorGeneral for a missing plane.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "engine/engine.h"

using MkImage = ImageDesc;

// All planes in one block, each pitch a multiple of 4.
Result Nimbrel_AllocMkImage(TMemHandle memory, MkImage* image, uint32_t format, int32_t width, int32_t height);
void Nimbrel_FreeMkImage(TMemHandle memory, MkImage* image);
// Between pictures of one format.
Result Nimbrel_CopyMkImage(const MkImage* source, MkImage* destination);
Result Nimbrel_CopyMkImageRect(const MkImage* source, int64_t source_x, int64_t source_y, MkImage* destination,
                               int64_t x, int64_t y, int64_t width, int64_t height);
// Makes the record a view whose pixel (0, 0) is the old pixel (x, y); width and height stay.
Result Nimbrel_OffsetMkImage(MkImage* image, int64_t x, int64_t y);
Result Nimbrel_FillMkImage(MkImage* image, uint32_t value);  // every byte

// A pixel as first component << 16 | second << 8 | third. Formats without single pixels read 0 and are not written;
// the same goes for pixels outside the picture.
uint32_t Nimbrel_GetMkPixel(const MkImage* image, int64_t x, int64_t y);
void Nimbrel_SetMkPixel(MkImage* image, int64_t x, int64_t y, uint32_t value);

// Drawing stops at the picture's edges. Lines and outlines are 2 * half_thickness + 1 pixels wide.
void Nimbrel_DrawRect(MkImage* image, const int32_t rect[4], uint32_t colour, int64_t half_thickness);
void Nimbrel_DrawDisc(MkImage* image, const int32_t centre[2], uint32_t colour, int64_t radius);
void Nimbrel_DrawEllipse(MkImage* image, const int64_t ellipse[5], uint32_t colour);  // centre x, y, half axes, degrees
// kErrorBadPoint when an end lies outside the picture.
Result Nimbrel_DrawLine(MkImage* image, const int32_t from[2], const int32_t to[2], uint32_t colour,
                        int64_t half_thickness);
// Landmarks (visible ones 0, hidden ones white) and rectangle of every face of the last prepared picture, on a picture
// of the application. A negative thickness leaves out the landmarks. Returns the number of faces.
int64_t Nimbrel_DrawLandmarks(const EngineContext* engine, const ImageDesc* image, int64_t half_thickness);

// Resizes 8-bit samples. Modes for smaller sizes: 0 nearest, 1 the brightest mixed with the middle of each block, 3 the
// mean of whole blocks. Larger sizes only have mode 0. Other modes do nothing.
void Nimbrel_ResizePlane(const uint8_t* source, int64_t source_pitch, int64_t source_width, int64_t source_height,
                         uint8_t* destination, int64_t pitch, int64_t width, int64_t height, uint32_t mode);
// Smaller: the nearest pixels; larger: bilinear. Converts between formats on the way. `mode` counts for two grey
// pictures; two of format 0x700013 stay as they are in mode 3.
void Nimbrel_ResizeMkImage(const MkImage* source, MkImage* destination, uint32_t mode);
