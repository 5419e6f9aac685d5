// Finds the two irises of a face in a picture, and cuts out what of them shows between the lids. Knows pictures, points
// and masks, not faces.
//
//   const pixels::View view = kit::PixelsOf(frame);                  // of an MkImage; ViewOf(picture) for a caller's
//   const irisdetect::Eye eyes[2] = {{{corner, upper_lid, other_corner, lower_lid}, mask}, ...};
//   irisdetect::Circle irises[2];
//   TRY(QIRIS_LocateIrises(memory, pool, view, eyes, irises));       // also leaves where an iris was not found
//   TRY(QIRIS_CutIrisDisc(memory, irises[0], eyes[0].mask, &disc));  // `disc` is an OwnedMask, the caller's
#pragma once

#include <span>

#include "kit/mk_image.h"
#include "kit/thread_pool.h"
#include "pixels/view.h"

inline constexpr int kNoFirstIris = 0x1000, kNoSecondIris = 0x2000;  // 0x3000: neither

namespace irisdetect {

// Seen from the eye line, which runs from the first eye to the second, `points` are the left corner, the upper lid, the
// right corner and the lower lid, in pixels of the picture. Faces may be turned by any angle.
struct Eye {
  kit::Point points[4];
  MkMask mask;  // a view; what holds less than 32 lies outside the lids
  // More points of the lids, in place of `points`; the eye needs no mask then. 8, 12, 16 ...: half of them and one run
  // from the left corner along the upper lid to the right corner, the others back along the lower lid.
  std::span<const kit::Point> outline = {};
};

struct Circle {
  int32_t x, y, radius;  // in pixels of the picture
};

}  // namespace irisdetect

// Packed 4:2:2 with bytes Y, U, Y, V, and 4:2:0 pictures; others give kErrorUnsupportedFormat. kErrorInvalidArgument
// for a missing mask, for an outline of another length, and for eyes without width or distance. An eye whose iris is
// not found adds its code above to the result; its circle is then a guess: the eye's middle, with a usual radius. The
// eyes are two jobs on the pool.
Result QIRIS_LocateIrises(TMemHandle memory, BK_ThreadPool* pool, const pixels::View& picture,
                          const irisdetect::Eye eyes[2], irisdetect::Circle irises[2]);

// The eye's mask inside the circle, 0 around it. Its rectangle is the circle's box, 2 * radius + 1 pixels a side, which
// may reach beyond the picture.
Result QIRIS_CutIrisDisc(TMemHandle memory, const irisdetect::Circle& iris, const MkMask& eye, OwnedMask* disc);
