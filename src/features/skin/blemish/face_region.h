// Where on a face spots are looked for. Large faces are worked at a width of about 300 pixels.
#pragma once

#include "features/skin/regions.h"
#include "kit/image.h"
#include "kit/mask.h"

namespace deblemish {

using skin::At;
using skin::BoxOf;
using skin::ForPixels;
using skin::Points;
using skin::RegionGrower;

inline constexpr int64_t kLandmarks = 122;

struct FaceRegion {
  BK_Rect rect;          // the part of the picture, in its pixels; all planes below cover it at the size of the work
  OwnedPlane candidate;  // 255 where spots may be: skin away from eyes, brows, nostrils and mouth
  OwnedPlane skin;       // 255 for all skin of the face
  OwnedPlane not_nose;   // 0 on the ridge of the nose, else 255
  float points[kLandmarks][2];  // landmarks, in pixels of the planes
};

struct FaceRegionOptions {
  bool wide_eyes;    // twice the distance below the lower lids
  bool cheeks_only;  // of the lower face
};

// `skin_mask` is the whole picture's at a whole fraction of its size; `face` in picture pixels. False with *result 0:
// the face is too small to look at.
bool PrepareRegion(TMemHandle memory, const BK_Image& image, const BK_Plane& skin_mask, const int32_t face[4],
                   const float (*landmarks)[2], const FaceRegionOptions& options, FaceRegion* out, Result* result);

}  // namespace deblemish
