// The skin mask of one face at a time: the skin that hangs together with it, and nothing else that has its colour.
#pragma once

#include <algorithm>

#include "corvane/corvane.h"

namespace skin {

class FaceMasks {
 public:
  explicit FaceMasks(const CorvaneContext& context)
      : context_(context), own_(context.mem_mgr, context.skin_mask.width, context.skin_mask.height) {}

  // At the working size, valid until the next call. Null: the face has no skin to work on.
  Result Of(int64_t face, const BK_Plane** mask) {
    *mask = nullptr;
    if (!own_) return kErrorNoMemory;
    const int32_t scale = static_cast<int32_t>(std::max<int64_t>(context_.work_scale, 1));
    const int32_t* rect = context_.face_rects[face];
    const int32_t scaled[4] = {rect[0] / scale, rect[1] / scale, rect[2] / scale, rect[3] / scale};
    const Result result = BK_KeepFaceConnectedMask(context_.mem_mgr, &context_.skin_mask, own_.get(), scaled);
    if (result == kErrorNoMemory) return result;
    if (result == kOk)
      *mask = own_.get();
    else if (context_.face_count == 1)
      *mask = &context_.skin_mask;
    return kOk;
  }

 private:
  const CorvaneContext& context_;
  OwnedPlane own_;
};

}  // namespace skin
