// Shared by the masks that are drawn from landmarks and then drawn towards the picture's edges.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"

namespace corvane {

struct Box {
  int64_t left = INT32_MAX, top = INT32_MAX, right = INT32_MIN, bottom = INT32_MIN;

  void Add(int64_t x, int64_t y) {
    if (x < left) left = x;
    if (x > right) right = x;
    if (y < top) top = y;
    if (y > bottom) bottom = y;
  }
  int64_t Width() const { return right - left; }
  int64_t Height() const { return bottom - top; }
  bool IsEmpty() const { return right <= left || bottom <= top; }
};

// True for landmarks beyond the picture: the engine moves them to its edge, where they make a line.
bool OutOfSight(const float (*landmarks)[2], std::initializer_list<int> which);

// Every step-th luma sample of the box, which is given in samples. RGB pictures give the mean of their channels.
// `grey` has the box's size.
Result BK_GreyCrop(const BK_Image& image, const Box& box, int64_t step, BK_Plane* grey);

// Guided filter of `mask`, in place.
Result FollowEdges(TMemHandle memory, const BK_Plane& guide, BK_Plane* mask, int64_t radius, int64_t subsample,
                   float eps);

}  // namespace corvane
