// Passes over finished masks: what is loose goes, what is enclosed is filled, borders become smooth.
#pragma once

#include "skinmask/face.h"

namespace skinmask {

// A connected part of a mask; diagonal neighbours belong together.
struct SkinRegion {
  int32_t left, top, right, bottom;  // the last column and row included
  int32_t area, x, y;                // and its centre; pixels of the mask's last row and column do not count
};

class Regions {
 public:
  // Of the pixels that are not 0, or (holes) not 255; never of those in the first row and column. In the order of their
  // uppermost pixels. None when the mask falls apart into more than about a thousand pieces.
  enum class Kind : uint8_t { kSkin, kHoles };
  Result Find(TMemHandle memory, const BK_Plane& mask, Kind kind);

  int64_t count() const { return regions_.size(); }
  const SkinRegion& operator[](int64_t i) const { return regions_[i]; }
  // The region's index, or -1.
  int32_t At(int64_t x, int64_t y) const { return labels_[y * width_ + x]; }

 private:
  Result Measure(TMemHandle memory, const BK_Plane& mask, const int32_t* index, int32_t count);

  int64_t width_ = 0;
  MemBlock<int32_t> labels_;
  MemBlock<SkinRegion> regions_;
};

enum class KeepRegions : uint8_t {
  kBelowFace,   // besides the face: what continues it below, in still images
  kWithinFace,  // what reaches down to the face's top between its cheeks, in video
};
// Removes thin strands, and regions that do not belong to the face.
Result SkinMask_CleanupRegions(TMemHandle memory, const SkinMaskFace& face, KeepRegions keep, BK_Plane* mask);
// Holes that come within two pixels of the border stay open.
Result SkinMask_FillEnclosedRegions(TMemHandle memory, BK_Plane* mask);
// By the mean of 5 x 5 pixels: 255 above 130, 0 below 100.
Result SkinMask_MeanThreshold(TMemHandle memory, BK_Plane* mask);
// Closes gaps of one or two pixels.
Result SkinMask_Close(TMemHandle memory, BK_Plane* mask);

}  // namespace skinmask
