// Where on a face spots are looked for. Large faces are worked at a width of about 300 pixels.
#pragma once

#include "corvane/marks.h"
#include "face/landmarks.h"
#include "kit/geometry.h"
#include "kit/image.h"

namespace deblemish {

using face::landmarks::kLandmarks;

struct FaceRegion {
  marks::Area area;                    // the part of the picture; all planes below cover it at working size
  kit::Rect face;                      // the detector's box in them, without most of the forehead
  OwnedPlane candidate;                // 255 where spots may be: skin away from eyes, brows, nostrils and mouth
  OwnedPlane inflamed_zone;            // the same for inflamed spots, from the forehead to below the jaw
  OwnedPlane skin;                     // as `candidate`, with eyes, brows, nostrils and mouth
  OwnedPlane not_nose;                 // 0 on the ridge of the nose, else 255
  kit::FloatPoint points[kLandmarks];  // landmarks, in pixels of the planes
  int64_t freckles = 0;                // 100: the face is full of them, and all stay; 0: it has single spots
};

struct FaceRegionOptions {
  bool wide_eyes;    // twice the distance below the lower lids
  bool cheeks_only;  // and the forehead; inflamed spots are looked for everywhere
};

// `skin_mask` is the whole picture's at a whole fraction of its size; `face` in picture pixels. A face that is too
// small to look at leaves the area without a working size.
Result Deblemish_PrepareRegion(TMemHandle memory, const BK_Image& image, const BK_Plane& skin_mask,
                               const int32_t face[4], const float (*landmarks)[2], const FaceRegionOptions& options,
                               FaceRegion* out);

}  // namespace deblemish
