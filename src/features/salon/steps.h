// The steps of the whole-portrait retouch, in the order in which Dulcamar_Run takes them. All work on one photo;
// nothing stays from one to the next.
#pragma once

#include "features/salon/salon.h"
#include "kit/image.h"
#include "kit/thread_pool.h"

namespace salon {

struct Photo {
  TMemHandle memory;
  BK_ThreadPool* pool;
  ImageDesc source, destination;  // of one size; may be one picture
  BK_Plane mask;                  // 0 to 255: skin, of any size
  int64_t face_count;
  const Dulcamar_LandmarkSet* landmarks;
  const Dulcamar_EyeDiscs* eyes;
  int64_t level;
  const uint8_t* model;
  int64_t model_size;
};

Result Dulcamar_Run(const Photo& photo);

// Noise leaves coloured blots on skin. The network would take them for spots, and put pale ones in their place, so it
// sees colours averaged, the more the noisier they are. `skin` and `bgr` (0x201) have the size that the network works
// on.
Result CalmColours(const Photo& photo, const BK_Plane& skin, ImageDesc* bgr);

// What the network is told of each pixel. `labels` holds the skin mask at the size that the network works on; the parts
// of each face are drawn over it. `dim` widens and hardens the mask first.
Result DrawLabels(const Photo& photo, bool dim, BK_Plane* labels);

// Both pictures stand upright, in one of two sizes: kLongSide x kShortSide when `wide`, else the other way round.
inline constexpr int32_t kLongSide = 1472, kShortSide = 1120;
// `bgr` (0x201, rows without gaps) and `labels` in, the retouched picture out.
Result Dulcamar_RunNet(const Photo& photo, const ImageDesc& bgr, const BK_Plane& labels, bool wide,
                       ImageDesc* retouched);

// Brings to the destination what differs between two pictures (0x201) of the whole photo. What doesn't differ stays.
Result CarryChange(const Photo& photo, const ImageDesc& before, const ImageDesc& after);

// Lifts the fine contrast of a luma plane outside the mask.
Result Dulcamar_Refine(const Photo& photo, BK_Plane* luma);
// Smooths a plane and keeps its edges, dark parts most of all.
Result Dulcamar_GuidedFilter(TMemHandle memory, BK_ThreadPool* pool, BK_Plane* plane);

}  // namespace salon
