// Drawing into, and growing of, one value of a mask given as pixels, pitch, width and height. Everything is clipped.
#pragma once

#include "kit/image.h"

// Window sides are rounded up to odd numbers. The outer frame of half a window does not take part.
// Pixels other than `value` become 255, then `value` grows.
Result BK_GrowMaskValue(TMemHandle memory, uint8_t* mask, int64_t pitch, int64_t width, int64_t height,
                        int64_t window_width, int64_t window_height, uint8_t value);
// `value` grows; over any pixel, or (2) over pixels of 255 only.
Result BK_SpreadMaskValue(TMemHandle memory, uint8_t* mask, int64_t pitch, int64_t width, int64_t height,
                          int64_t window_width, int64_t window_height, uint8_t value);
Result BK_SpreadMaskValue2(TMemHandle memory, uint8_t* mask, int64_t pitch, int64_t width, int64_t height,
                           int64_t window_width, int64_t window_height, uint8_t value);
// Everything but `value` grows, as 255.
Result BK_GrowMaskNonValue(TMemHandle memory, uint8_t* mask, int64_t pitch, int64_t width, int64_t height,
                           int64_t window_width, int64_t window_height, uint8_t value);

void BK_DrawLine(uint8_t* plane, int64_t pitch, int64_t width, int64_t height, uint8_t value, kit::Point p0,
                 kit::Point p1);
// Each row between its outermost outline pixels. `key` draws the outline: a value that the plane does not hold.
void BK_FillPolygon(uint8_t* plane, int64_t pitch, int64_t width, int64_t height, const kit::Point* points,
                    int64_t count, uint8_t value, uint8_t key);
void BK_FillDisc(uint8_t* plane, int64_t pitch, int64_t width, int64_t height, kit::Point centre, int64_t radius,
                 uint8_t value);
// Axes p0 to p2 and p1 to p3.
void BK_FillEllipse(uint8_t* plane, int64_t pitch, int64_t width, int64_t height, const kit::Point points[4],
                    uint8_t value);
// The disc whose edge passes through three points; on one line: the disc over p0 to p2.
void BK_FillCircleThrough3(uint8_t* plane, int64_t pitch, int64_t width, int64_t height, kit::Point p0, kit::Point p1,
                           kit::Point p2, uint8_t value);
