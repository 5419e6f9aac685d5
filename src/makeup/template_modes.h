// The less common ways to bring a template onto a face, for MK_BuildTemplateMask.
#pragma once

#include "makeup/context.h"

namespace makeup {

// Spreads each pixel of the template over the four that it falls between. `onto_face` leads from the template to the
// picture. Pixels that get nothing stay as they are.
Result Spread(TMemHandle memory, const MkMask& shape, const float onto_face[6], MkMask* out);

// The rest make the mask themselves, over the rectangle that the template fills; empty when nothing of it is there.

// Mode 6: many points on both curves hold the template.
Result WarpByCurves(TMemHandle memory, const MkMask& shape, const MkPoint from[3], const MkPoint to[3], uint8_t fill,
                    OwnedMask* out);
// Mode 7: each column above the template's chord moves up or down, from its own curve to the face's. -2 for a chord
// that stands upright.
Result ShiftAlongChord(TMemHandle memory, const MkMask& shape, const MkPoint from[3], const MkPoint to[3], uint8_t fill,
                       OwnedMask* out);
// Mode 8: what a lid's map does, for each pixel. `clockwise`: the way that lines turn outwards at the first point.
Result BendOntoCurve(TMemHandle memory, const MkMask& shape, const MkPoint from[3], const MkPoint to[3], uint8_t fill,
                     bool clockwise, OwnedMask* out);

}  // namespace makeup

enum MkWarpKind : uint32_t { kWarpAffine, kWarpSimilarity, kWarpRigid, kWarpThinPlate };

// Moves a grey or packed picture so that its pixels `from` come to lie on `to`; what is between them goes along. `out`
// becomes the caller's (MK_FreeImage), its first pixel lies at `origin`, and `fill` stands where it shows nothing. -2
// without points, and for a thin plate through more than 253 or through points that allow none; -101 for other formats.
// Other kinds do nothing.
Result MK_WarpTemplateMesh(TMemHandle memory, const MkImage* source, MkImage* out, MkPoint* origin, const MkPoint* from,
                           const MkPoint* to, int64_t count, uint8_t fill, uint32_t kind);
