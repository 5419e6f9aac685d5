// The modes of MK_BlendColor that stand in files of their own. `region` lies inside frame and mask, on whole pairs of
// pixels and rows.
#pragma once

#include "kit/mk_image.h"
#include "pixels/view.h"

namespace makeup {

// For packed 4:2:2 and 4:2:0 frames. `level` is 0 to 256.
void BlendHsv(const pixels::View& frame, const MkRect& region, const MkMask& mask, uint32_t colour, int64_t level);

}  // namespace makeup
