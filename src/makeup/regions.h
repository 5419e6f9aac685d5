// Where eyes, brows, mouth and lips of one face are, as soft masks and curves, and how bright the face is. Makeup, skin
// masks and the skin features ask for them.
//
// Masks are made on first use and stay the context's until the next landmarks; every output may be null.
// kErrorNoFaceSet before the first landmarks.
#pragma once

#include <cstdint>

#include "kit/mk_image.h"
#include "makeup/curves.h"
#include "makeup/template.h"

struct MakeupContext;
struct MkTemplate;

// Loads one face's 122 landmarks (x, y in image pixels).
Result MK_SetFaceLandmarks(MakeupContext* context, const float (*points)[2], int64_t count);

Result MK_GetEyeMasks(MakeupContext* context, MkMask* first, MkMask* second);  // outside the lids they hold 1, not 0
Result MK_GetMouthMask(MakeupContext* context, MkMask* mouth);                 // with all that the lips enclose
Result MK_GetMouthInnerMask(MakeupContext* context, MkMask* out);              // between the lips; zeros when closed
Result MK_GetLipMask(MakeupContext* context, MkMask* out);
Result MK_GetBrowCurves(MakeupContext* context, MkCurve* left, MkCurve* right);  // the caller's own copies
// Mean luma of the face in `image` (0 to 255) without its darkest hundredth; 140 when there is nothing to measure.
Result MK_MeasureFaceRegion(MakeupContext* context, const MkImage* image, int64_t* out);

// The caller's picture with the makeup engine's own format number. Unknown numbers stay.
MkImage MK_ToInternalImage(const ImageDesc* image);

namespace makeup {

// What every template setter does: keeps a view of the given template, or none of one without pixels.
Result SetTemplate(MkTemplate* slot, const MakeupTemplate* given);

}  // namespace makeup
