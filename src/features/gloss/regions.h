// Where gloss may go: one canvas a face, its skin without eyes and mouth, and the five areas that catch light.
#pragma once

#include <algorithm>

#include "features/gloss/key_points.h"
#include "kit/mask.h"
#include "pixels/view.h"

namespace gloss {

// The part of the picture that a face's masks and layers cover, in working pixels of scale x scale picture pixels.
struct Canvas {
  int32_t scale = 1;
  kit::Rect place = {};    // inside the picture
  int32_t full_width = 0;  // as if the picture went on: radii follow from this one
  KeyPoints points;        // on the canvas

  int32_t width() const { return place.right - place.left; }
  int32_t height() const { return place.bottom - place.top; }
};

// `points` in picture pixels.
Canvas CanvasOf(const pixels::View& picture, const KeyPoints& points, int32_t scale);

// 255 on skin, 0 elsewhere, with soft edges.
Result DrawSkin(TMemHandle memory, const Canvas& canvas, OwnedPlane* out);
// The same with hard edges and the whole nose: what takes texture.
Result DrawTextured(TMemHandle memory, const Canvas& canvas, OwnedPlane* out);

// A soft mask that covers only a part of the canvas.
struct Patch {
  OwnedPlane mask;  // none: the area lies outside the canvas
  kit::Rect place = {};
};
enum Area { kCheek1, kCheek2, kForehead, kNoseArea, kChinArea, kAreas };
Result DrawAreas(TMemHandle memory, const Canvas& canvas, Patch out[kAreas]);

// The part of a canvas plane that lies under the patch.
inline BK_Plane Under(const BK_Plane& plane, const Patch& patch) {
  const kit::Rect& at = patch.place;
  return BK_PlaneSubView(&plane, at.left, at.top, at.right, at.bottom);
}

// The base radius of a canvas's softening.
inline int32_t BaseRadius(const Canvas& canvas) { return std::clamp(canvas.full_width >> 7, 2, 12); }
// And that of a mask `width` wide, in thirds of the window's own.
inline int32_t SoftRadius(const Canvas& canvas, int32_t base, int32_t width) {
  return std::min(36 / canvas.scale, std::max(base, width >> 5));
}

}  // namespace gloss
