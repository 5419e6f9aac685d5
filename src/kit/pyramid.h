// Image pyramid: each plane of a picture as levels of half the size each, with what every level adds to the next
// smaller one.
//
//   BK_PyrCreate, BK_PyrTransferImage(.., 1)          load the picture, or a view of a part of it
//   BK_PyrBuild                                       fills every level of `detail`
//   ... change details and the smallest level ...
//   BK_PyrCollapsePlane for each plane, BK_PyrTransferImage(.., 0), BK_PyrDestroy
#pragma once

#include "kit/image.h"

inline constexpr int kErrorOtherElements = -701;  // levels whose elements were changed

namespace kit {

struct Size {
  int32_t width, height;
};

struct Border {
  int32_t left, top, right, bottom;
};

}  // namespace kit

// A buffer with a border around its inner area; the border mirrors the picture's edge.
struct BK_PyrLevel : BK_Buffer {
  kit::Border border;
  kit::Point origin;     // level coordinate of the first inner sample
  kit::Size image_size;  // of the whole picture at this level
};

struct BK_PyrPlane {
  int32_t level_count;
  BK_PyrLevel* base;    // level_count, the finest first
  BK_PyrLevel* detail;  // level_count - 1
};

struct BK_Pyramid {
  int32_t plane_count;
  BK_PyrPlane* planes;
};

// `capacity` null: the picture's size. `outer` and `minimum` null: no borders. Chroma levels 0: luma only. With shared
// details a level's detail takes the place of its samples; saves memory. After a failure call BK_PyrDestroy as well.
Result BK_PyrCreate(TMemHandle memory, BK_Pyramid* pyramid, uint32_t format, int32_t width, int32_t height,
                    const kit::Size* capacity, const kit::Border* outer, const kit::Border* minimum,
                    int32_t luma_levels, int32_t chroma_levels, int64_t share_details);
void BK_PyrDestroy(TMemHandle memory, BK_Pyramid* pyramid);

struct OwnedPyramid : BK_Pyramid {
  explicit OwnedPyramid(TMemHandle memory) : BK_Pyramid{}, memory_(memory) {}
  ~OwnedPyramid() { BK_PyrDestroy(memory_, this); }
  OwnedPyramid(const OwnedPyramid&) = delete;

 private:
  TMemHandle memory_;
};

// Direction 1 loads the picture, 0 stores into it.
Result BK_PyrTransferImage(BK_Pyramid* pyramid, const BK_Image* image, int64_t direction);
Result BK_PyrBuild(TMemHandle memory, BK_Pyramid* pyramid);
Result BK_PyrBuildPlane(TMemHandle memory, BK_PyrPlane* plane, void* reserved = nullptr);
Result BK_PyrCollapsePlane(TMemHandle memory, BK_PyrPlane* plane);
// One step of collapsing, into the pixels of `target`.
Result BK_PyrExpandAddInto(TMemHandle memory, const BK_PyrLevel* target, const BK_PyrLevel* detail,
                           const BK_PyrLevel* coarser);
// The inner area.
BK_Buffer BK_PyrLevelView(const BK_PyrLevel* level);

// Scratch buffers of the features that work on pyramids.
inline Result BK_CreateBuffer(TMemHandle memory, BK_Buffer* buffer, uint32_t code, int32_t width, int32_t height) {
  return BK_AllocBuffer(memory, buffer, code, width, height);
}
inline void BK_ReleaseBuffer(TMemHandle memory, BK_Buffer* buffer) { BK_FreeBuffer(memory, buffer); }
