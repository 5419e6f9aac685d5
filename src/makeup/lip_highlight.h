// The lips' soft mask is MK_GetLipMask's (makeup/regions.h). Here is where light falls on them.
#pragma once

#include "makeup/context.h"
#include "pixels/view.h"

// Where the lips in `frame` shine, as a mask over the rectangle of `lips`, which lies in the frame. `opening` is the
// middle between the lips; strength, 0 to 256, lets more of the bright pixels in. Of the gloss template only the form
// is checked: kErrorBadPoint unless it has six points, kErrorNotGrey unless it is grey.
Result MK_LipHighlightMask(TMemHandle memory, const MkImage* frame, const MkPoint& opening, const MkMask* lips,
                           int64_t strength, const MkTemplate* gloss, OwnedMask* out);

namespace makeup {

// How much redder than green pixels are, 0 to 255: `count` pixels of row y, x, x + step ... `work` has 6 * count bytes.
void LoadRedness(const pixels::View& frame, int64_t x, int64_t y, int64_t step, int64_t count, uint8_t* work,
                 uint8_t* out);

}  // namespace makeup
