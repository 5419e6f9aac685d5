// Steps around one face that the face-colour engine shares with the beauty context.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"

namespace corvane {

// The divisor for masks of about `target` pixels: a power of two, 2 at least, by which the mask's sides are the
// picture's sides divided.
int64_t WorkScale(int64_t width, int64_t height, int64_t target);

// The face with the largest rectangle, the first of equals; -1 without faces.
int64_t LargestFace(const int32_t (*rects)[4], int64_t count);

// For a face without landmarks: the chin and the ends of the mouth line by its rectangle.
void PointsFromRect(const int32_t rect[4], int64_t roll, BK_FacePoints95* out);

// Lets the skin below a chin run out towards the picture's edge. The face is in pixels of the picture.
Result FadeNeck(TMemHandle memory, const BK_FacePoints95& face, int64_t scale, int64_t image_width,
                int64_t image_height, BK_Plane* mask);

struct BareSkinRule {
  bool even_jaw = false;      // the jaw line shrinks evenly; else its second half by a little less
  int64_t shrink = 0;         // window in mask pixels by which the region shrinks all round
  bool keep_nothing = false;  // a face without region clears the mask; else it fills it
};
// Turns a skin mask into 255 on the surest skin of one face, without brows, eyes, nostrils and mouth, and 0 elsewhere.
// Where a fifth of the face is no skin at all, the whole mask becomes 255. `points` are pixels of the picture.
Result BK_FaceSkinRegion(TMemHandle memory, const kit::Point points[95], int64_t scale, const BareSkinRule& rule,
                         BK_Plane* mask);

// Mean colour (Y << 16 | U << 8 | V) of every scale-th pixel inside `rect` whose mask value is at least `least`;
// 0x8C6F96 when there is none. kErrorInvalidArgument when nothing of the rectangle lies in the picture.
Result MeanSkinColour(const BK_Image& image, const BK_Plane& mask, const int32_t rect[4], int64_t scale, uint8_t least,
                      uint32_t* colour, uint32_t* histogram = nullptr);
// False when MeanSkinColour would have no region for the rectangle.
bool CanMeasure(const BK_Image& image, const int32_t rect[4], int64_t scale);

}  // namespace corvane
