// A material brought onto a face: a mesh over the material's frame follows the face's key points.
#pragma once

#include <cstdint>

#include "features/gloss/key_points.h"
#include "kit/image.h"

namespace gloss {

inline constexpr int kMaterialPoints = 52;

// One component of a material. Samples lie `step` bytes apart.
struct MaterialPlane {
  const uint8_t* data;
  int64_t pitch;
  int32_t width, height, step;
};

class Warp {
 public:
  // `coordinates`: the material's 52 key points, pairs of x and y. `face` stands on the canvas.
  Result Fit(TMemHandle memory, const int32_t* coordinates, const KeyPoints& face);
  // Draws the plane onto the canvas, 0 where the material has nothing.
  void Draw(const MaterialPlane& plane, BK_Plane* layer) const;

 private:
  MemBlock<Point> vertices_;
};

}  // namespace gloss
