// One eye in the picture, and its colours: what brightening and lighting of eyes share.
#pragma once

#include "corvane/corvane.h"
#include "kit/image.h"
#include "kit/mk_image.h"

namespace eyes {

inline uint8_t* Row(const BK_Plane& plane, int64_t y) { return plane.data + y * plane.pitch; }

struct Iris {
  kit::Point centre;
  int64_t radius;  // 0: not known
};
// Of eye 0 and 1, in pixels of the frame.
Iris IrisOf(const CorvaneContext& context, int64_t face, int eye);

// Faded photos get less: a level at the context's `dark_level`, of which `reach` takes away all but a third.
int64_t FadedLevel(int64_t level, int64_t dark_level, float reach);
// Lids that hang show neither white nor iris, and get none of a level. BK_GetEyeMasks goes before.
int64_t SeenLevel(int64_t level, const CorvaneContext& context, int64_t eye);

struct EyeRegion {
  kit::Rect rect = {};  // in the frame, its corners at even pixels; empty: the eye is out of sight
  BK_Image view = {};   // the frame's pixels there
  BK_Plane mask = {};   // and the eye's mask, which stays its owner's
  Iris iris = {};       // counted from the view's corner
};
EyeRegion CutEye(const BK_Image& frame, const MkMask& mask, Iris iris);

// The colours of a view as planes of blue, green and red.
class EyeColours {
 public:
  EyeColours(TMemHandle memory, const BK_Image& view);

  Result Read();
  // Pixels of weight 0 keep their bytes. `weight` has the view's size.
  Result WriteBack(const BK_Plane& weight);

  BK_Plane Plane(int channel) const;
  const BK_Image& yuv() const { return *yuv_; }  // kKitYuv, as read

 private:
  BK_Image view_;
  OwnedImage yuv_, changed_, bgr_;
};

// The eye's mask inside the softened disc of its iris. `out` has the mask's size; all 0 when the view is too small.
Result IrisWeight(TMemHandle memory, const EyeRegion& eye, BK_Plane* out);

}  // namespace eyes
