// Drawing on pictures in the makeup engine's numbering, for looking at what the engine knows of a picture; no feature
// needs it. The engine's names for picture operations are those of kit/mk_image.h.
#pragma once

#include <cstdint>

#include "engine/engine.h"
#include "kit/mk_image.h"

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

inline Result Nimbrel_AllocMkImage(TMemHandle memory, MkImage* image, uint32_t format, int32_t width, int32_t height) {
  return MK_AllocImage(memory, image, format, width, height);
}
inline void Nimbrel_FreeMkImage(TMemHandle memory, MkImage* image) { MK_FreeImage(memory, image); }
inline Result Nimbrel_CopyMkImage(const MkImage* source, MkImage* destination) {
  return MK_CopyImage(source, destination);
}
inline Result Nimbrel_CopyMkImageRect(const MkImage* source, int64_t source_x, int64_t source_y, MkImage* destination,
                                      int64_t x, int64_t y, int64_t width, int64_t height) {
  return kit::CopyImageRect(source, source_x, source_y, destination, x, y, width, height);
}
inline Result Nimbrel_OffsetMkImage(MkImage* image, int64_t x, int64_t y) { return kit::OffsetImage(image, x, y); }
inline Result Nimbrel_FillMkImage(MkImage* image, uint32_t value) { return MK_FillImage(image, value); }
inline uint32_t Nimbrel_GetMkPixel(const MkImage* image, int64_t x, int64_t y) { return MK_GetPixel(image, x, y); }
inline void Nimbrel_SetMkPixel(MkImage* image, int64_t x, int64_t y, uint32_t value) {
  MK_SetPixel(image, x, y, value);
}
// The engine counts the modes of resizing 0, 1 and 3.
inline uint32_t MkResizeMode(uint32_t mode) { return mode == 1 ? 2 : mode == 3 ? 4 : mode == 0 ? 0 : 1; }
inline void Nimbrel_ResizePlane(const uint8_t* source, int64_t source_pitch, int64_t source_width,
                                int64_t source_height, uint8_t* destination, int64_t pitch, int64_t width,
                                int64_t height, uint32_t mode) {
  MK_ResizePlane(source, source_pitch, source_width, source_height, destination, pitch, width, height,
                 MkResizeMode(mode));
}
inline void Nimbrel_ResizeMkImage(const MkImage* source, MkImage* destination, uint32_t mode) {
  MK_ResizeImage(source, destination, MkResizeMode(mode));
}
