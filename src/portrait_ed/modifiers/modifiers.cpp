#include "portrait_ed/modifiers/modifiers.h"

#include <algorithm>
#include <cmath>

#include "portrait_ed/geometry/point_matrix.h"

namespace portrait_ed {
namespace {

#define VARIANT(word, Name, body, Part, suffix, gain) \
  ShapeModifier(word "_shape_" suffix, "LandmarkShapeModifier" Name #Part, body, k##Part, gain)
#define FEATURE_WITH_PREVIEW(word, Name, body, preview_gain)       \
  VARIANT(word, Name, body, Preview, "preview", preview_gain),     \
      VARIANT(word, Name, body, Rot0Capture, "rot0_capture", 1),   \
      VARIANT(word, Name, body, Rot45Capture, "rot45_capture", 1), \
      VARIANT(word, Name, body, Rot80Capture, "rot80_capture", 1), \
      VARIANT(word, Name, body, Rot90Capture, "rot90_capture", 1)
#define FEATURE(word, Name, body) FEATURE_WITH_PREVIEW(word, Name, body, 1)

// In the order in which they run: each finds the points as those before it left them.
constexpr ShapeModifier kModifiers[] = {
    FEATURE("forehead_lengthen", "ForeheadLengthen", lengthenForehead),
    FEATURE("forehead_shrink", "ForeheadShrink", shrinkForehead),
    FEATURE("brow_lengthen", "BrowLengthen", lengthenBrow),
    FEATURE("brow_lift", "BrowLift", liftBrow),
    FEATURE("brow_widen", "BrowWiden", widenBrow),
    FEATURE("eye_rotate", "EyeRotate", rotateEye),
    FEATURE("eye_corner_upward", "EyeCornerUpward", liftEyeCorner),
    FEATURE("eye_enlarge", "EyeEnlarge", enlargeEye),
    FEATURE("eye_span_narrow", "EyeSpanNarrow", narrowEyeSpan),
    FEATURE("nose_augment", "NoseAugment", augmentNose),
    FEATURE_WITH_PREVIEW("nose_slender", "NoseSlender", slimNose, 2),
    FEATURE_WITH_PREVIEW("nose_bridge_slender", "NoseBridgeSlender", slimNoseBridge, 2),
    FEATURE_WITH_PREVIEW("nose_wing_slender", "NoseWingSlender", slimNoseWings, 2),
    FEATURE("nose_lengthen", "NoseLengthen", lengthenNose),
    FEATURE("lip_plump", "LipPlump", plumpLips),
    FEATURE("lip_plump_differ", "LipPlumpDiffer", plumpLipsAlike),
    FEATURE("mouth_lengthen", "MouthLengthen", lengthenMouth),
    FEATURE("mouth_lift", "MouthLift", liftMouth),
    FEATURE("smile_define", "SmileDefine", defineSmile),
    FEATURE("chin_lengthen", "ChinLengthen", lengthenChin),
    FEATURE("apple_zone_plump", "AppleZonePlump", plumpAppleZone),
    FEATURE("cheek_lift", "CheekLift", liftCheek),
    FEATURE("face_heart_shaped", "FaceHeartShaped", shapeHeart),
    FEATURE("face_shrink", "FaceShrink", shrinkFace),
    FEATURE("face_slender", "FaceSlender", slimFace),
    FEATURE("cheekbone_slender", "CheekboneSlender", slimCheekbone),
    FEATURE("cheek_slender", "CheekSlender", slimCheek),
    FEATURE("chin_slender", "ChinSlender", slimChin),
    FEATURE("chin_adjustment", "ChinAdjustment", adjustChin),
};

bool finite(const Point2f& point) { return std::isfinite(point.x) && std::isfinite(point.y); }

}  // namespace

bool ShapeModifier::apply(Point2f* points, const ParamMap& levels, const FaceMeasures& face) const {
  const auto level = levels.find(key_);
  if (level == levels.end()) return false;
  const float strength = level->second * gain_;
  if (!(std::abs(strength) >= std::numeric_limits<float>::epsilon())) return false;
  body_({points, strength, face, variant_});
  return true;
}

bool ShapeModifier::apply(tv::Mat& points, const ParamMap& levels, const FaceMeasures& face) const {
  return apply(pointsOf(points, kDenseCount), levels, face);
}

void ShapeModifierSet::reset() {
  modifiers_.clear();
  registerAll();
}

void ShapeModifierSet::registerAll() {
  for (const ShapeModifier& modifier : kModifiers) modifiers_.push_back(&modifier);
}

bool ShapeModifierSet::applyAll(Point2f* points, const ParamMap& levels, const FaceMeasures& face) const {
  Point2f before[kDenseCount];
  std::copy_n(points, kDenseCount, before);
  bool moved = false;
  for (const ShapeModifier* modifier : modifiers_) moved |= modifier->apply(points, levels, face);
  if (!moved || std::all_of(points, points + kDenseCount, finite)) return moved;
  std::copy_n(before, kDenseCount, points);
  return false;
}

bool ShapeModifierSet::applyAll(tv::Mat& points, const ParamMap& levels, const FaceMeasures& face) const {
  return applyAll(pointsOf(points, kDenseCount), levels, face);
}

}  // namespace portrait_ed
