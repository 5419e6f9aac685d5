// The skin below an eye, as a soft-ended band: for bags and shadows under the eyes.
#pragma once

#include <cstdint>

#include "kit/image.h"
#include "platform/memory.h"
#include "platform/result.h"

namespace corvane {

// `factor` times the line from `from` to `to`, turned by a quarter: clockwise in the picture with `clockwise`, which is
// towards the cheek for the second eye of an upright face.
kit::Point PerpendicularOffset(kit::Point from, kit::Point to, bool clockwise, float factor);

// The polygon between two curves below an eye: every fourth point of the one through `upper`, then of the one through
// `lower`, which runs back. With `ends` (may be null) each curve has its last point as well, and a corner of its own
// behind it. Kept inside the picture. Empty without memory.
MemBlock<kit::Point> OutlineBetween(TMemHandle memory, const kit::Point upper[3], const kit::Point lower[3],
                                    const kit::Point ends[2], int64_t width, int64_t height);

// Distances from the eye in units of its width: of the upper edge, of the lower edge at its ends, and at its middle.
struct EyeBandShape {
  float upper, lower_ends, lower_middle;
};
// `eye`: the inner corner, the middle of the lower lid, the outer corner. Empty without memory.
MemBlock<kit::Point> EyeBandOutline(TMemHandle memory, const kit::Point eye[3], int64_t width, int64_t height,
                                    bool first_eye, const EyeBandShape& shape);

struct EyeBand {
  OwnedPlane mask;  // 250 in the band, 0 around it; its rectangle says where in the picture it lies
  OwnedPlane luma;  // the picture there
};
// Leaves `out` empty when the band has no area.
Result CutEyeBand(TMemHandle memory, const BK_Image& image, const MemBlock<kit::Point>& outline, EyeBand* out);

}  // namespace corvane
