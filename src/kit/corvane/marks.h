// Finding small marks on the skin of one face: the steps that blemish removal and the skin analysis share. They work on
// the face's luma at a bounded size, and on masks of 255 (a mark) and 0 of that size.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"

namespace marks {

// ---- Working area ------------------------------------------------------------------------------------------------

struct Area {
  BK_Rect box = {};               // the face with a margin, in pixels of the picture; a multiple of the mask's grid
  int64_t width = 0, height = 0;  // working size: faces above 300 pixels become 300 wide; 0: the face is too small
};
// `scale`: picture pixels to a pixel of the skin mask. Faces of at most 150 pixels each way are too small.
Area AreaOf(const int32_t face[4], int64_t image_width, int64_t image_height, int64_t scale);

// The luma of the area at working size: means of blocks where it shrinks both ways (unless `nearest`), else the nearest
// pixels. For 4:2:0, 4:2:2 with planes, and BK_FMT_YUYV.
Result SampleLuma(const BK_Image& image, const Area& area, bool nearest, BK_Plane* out);

// ---- Regions of one value ----------------------------------------------------------------------------------------

struct Region {
  int64_t count = 0;
  BK_Rect box = {};  // right and bottom inclusive
  int32_t Width() const { return box.right - box.left + 1; }
  int32_t Height() const { return box.bottom - box.top + 1; }
};

// Grows regions and remembers the pixels of the last one.
class Grower {
 public:
  Grower(TMemHandle memory, const BK_Plane& plane) : points_(memory, plane.width * plane.height + 1) {}
  explicit operator bool() const { return static_cast<bool>(points_); }

  // Paints all pixels of value `match` that are connected with (x, y), and that pixel itself, with `fill`, which is
  // another value.
  Region Grow(BK_Plane* plane, int32_t x, int32_t y, uint8_t match, uint8_t fill, bool diagonally = true);
  // The pixels of the last region, in the order they were reached.
  const BK_Point* begin() const { return points_.get(); }
  const BK_Point* end() const { return points_.get() + count_; }
  void Paint(BK_Plane* plane, uint8_t value) const;

 private:
  MemBlock<BK_Point> points_;
  int64_t count_ = 0;
};

// Regions (4-connected) of `match` become `fill`, those of more than `limit` pixels 0.
void ClearLargeRegions(Grower* grower, BK_Plane* plane, uint8_t match, uint8_t fill, int64_t limit);
// Everything that 255 encloses becomes 255, all the rest 0.
void FillHoles(Grower* grower, BK_Plane* plane);
// Pixels without a neighbour of 255 above, below, left or right become 0; the outer frame stays.
void ClearIsolated(BK_Plane* plane);
// 0 wherever `mask` is 0.
void ClearWhereZero(const BK_Plane& mask, BK_Plane* plane);

// ---- Marks -------------------------------------------------------------------------------------------------------

// 255 where the source is darker than the mean of a window of `side` pixels by at least `depth`.
Result FindDarkSpots(TMemHandle memory, const BK_Plane& source, int64_t side, int32_t depth, BK_Plane* out);
// Luma less its mean over 11 x 11 pixels of skin, plus 128. 128 off the skin and within 5 pixels of the border.
Result LocalContrast(TMemHandle memory, const BK_Plane& luma, const BK_Plane& skin, BK_Plane* out);
// Clears the 5 x 5 pixels around every contrast above `bright`, except where `keep` (may be null) is not 0.
void ClearAroundBright(const BK_Plane& contrast, uint8_t bright, const BK_Plane* keep, BK_Plane* marks);

}  // namespace marks
