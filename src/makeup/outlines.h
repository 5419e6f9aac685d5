// The steps from a few key points to a region's mask: closed outlines, and masks filled from them. Regions and lip
// masks are made of these. Codes: kErrorBadPoints for an outline without points, kErrorNoMemory. A failure leaves `out`
// empty.
#pragma once

#include "makeup/context.h"

// A closed curve through the points of a mouth: 11 outside, 4 inside.
Result MK_BuildOutline(TMemHandle memory, const MkPoint* points, int64_t count, MkCurve* out);
// Through both corners and past both lids of eyeQuads; `upper` is how many points belong to the upper lid.
Result MK_BuildEyeOutline(TMemHandle memory, const MkPoint quad[4], MkCurve* out, int64_t* upper);
// Both mouthOutlines of the context, unless they are there.
Result MK_BuildMouthOutlines(MakeupContext* context);
bool MK_IsMouthClosed(const MakeupContext* context);

// 255 inside. The mask has a margin of 16 pixels of 0.
Result MK_FillOutline(TMemHandle memory, const MkCurve& outline, OwnedMask* out);  // a little smaller than the outline
Result MK_FillInnerOutline(TMemHandle memory, const MkCurve& outline, bool closed, OwnedMask* out);  // zeros if closed
// Inside the outer outline and, unless `inner` is null or the mouth closed, outside the inner one.
Result MK_FillOutlineRing(TMemHandle memory, const MkCurve& outer, const MkCurve* inner, bool closed, OwnedMask* out);
// With a soft edge, and 1 outside.
Result MK_FillEyeMask(TMemHandle memory, const MkCurve& outline, int64_t upper, OwnedMask* out);
