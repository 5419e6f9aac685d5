// The shape modifiers: one for each feature and kind of face, run one after another over a face's dense points.
#pragma once

#include <string_view>
#include <vector>

#include "portrait_ed/modifiers/bodies.h"
#include "portrait_ed/types.h"
#include "tv/tv.h"

namespace portrait_ed {

// A constant row of the registry.
class ShapeModifier {
 public:
  constexpr ShapeModifier(std::string_view key, std::string_view name, ShapeBody* body, Variant variant, float gain)
      : key_(key), name_(name), body_(body), variant_(variant), gain_(gain) {}

  std::string_view key() const { return key_; }    // such as "eye_enlarge_shape_preview"
  std::string_view name() const { return name_; }  // such as "LandmarkShapeModifierEyeEnlargePreview"
  // Moves the 288 dense points. False, and nothing moved, when `levels` holds nothing worth the while under the key.
  bool apply(tv::Mat& points, const ParamMap& levels, const FaceMeasures& face) const;
  bool apply(Point2f* points, const ParamMap& levels, const FaceMeasures& face) const;

 private:
  std::string_view key_, name_;
  ShapeBody* body_;
  Variant variant_;
  float gain_;  // what the level is multiplied by
};

class ShapeModifierSet {
 public:
  void reset();        // exactly the 145 modifiers
  void registerAll();  // adds them
  const std::vector<const ShapeModifier*>& modifiers() const { return modifiers_; }
  // Moves the 288 dense points. False when no key in `levels` belongs to a modifier, and when a point would end
  // nowhere: then all stay.
  bool applyAll(tv::Mat& points, const ParamMap& levels, const FaceMeasures& face) const;
  bool applyAll(Point2f* points, const ParamMap& levels, const FaceMeasures& face) const;

 private:
  std::vector<const ShapeModifier*> modifiers_;
};

}  // namespace portrait_ed
