// The shape modifiers: one for each feature and kind of face, run one after another over a face's dense points.
#pragma once

#include "portrait_ed/types.h"
#include "tv/tv.h"

namespace portrait_ed {

class ShapeModifierSet {
 public:
  void reset();        // exactly the 145 modifiers
  void registerAll();  // adds them
  // Moves the 288 dense points. False when no key in `levels` belongs to a modifier.
  bool applyAll(tv::Mat& points, const ParamMap& levels, const FaceMeasures& face) const;
};

}  // namespace portrait_ed
