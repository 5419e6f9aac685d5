// What the shape modifiers do to a face, one function a feature, region by region.
//
// A body moves rows of the dense points (points/dense_points.h) in place. It takes its directions, ratios and gates
// from the points as it finds them, then moves each point once. Heads are always turned with the nose to the
// image-left side, so gates hold back that half alone: the one that the head hides.
#pragma once

#include "portrait_ed/points/dense_points.h"

namespace portrait_ed {

enum Variant { kPreview, kRot0Capture, kRot45Capture, kRot80Capture, kRot90Capture, kVariantCount };

struct Shape {
  Point2f* p;
  float strength;  // usually -1 to 1
  const FaceMeasures& face;
  Variant variant;

  // 0 for a point beside the picture's border, which must stay.
  float border(int row) const { return face.imageBorderWeights[row]; }
  // The strength as a way, in a quarter of the face's unit.
  float step() const { return strength * (float(meanBridgeSegmentLength(p)) * 0.25f); }
};
using ShapeBody = void(const Shape&);

ShapeBody lengthenForehead, shrinkForehead;                                    // forehead.cpp
ShapeBody lengthenBrow, liftBrow, widenBrow;                                   // brow.cpp
ShapeBody rotateEye, liftEyeCorner, enlargeEye, narrowEyeSpan;                 // eye.cpp
ShapeBody augmentNose, slimNose, slimNoseBridge, slimNoseWings, lengthenNose;  // nose.cpp
ShapeBody plumpLips, plumpLipsAlike;                                           // lip.cpp
ShapeBody lengthenMouth, liftMouth, defineSmile;                               // mouth.cpp
ShapeBody lengthenChin, plumpAppleZone, liftCheek;                             // cheek.cpp
ShapeBody shapeHeart, shrinkFace, slimFace;                                    // face.cpp
ShapeBody slimCheekbone, slimCheek, slimChin, adjustChin;                      // jaw.cpp

// Steps that several features share.
void moveMouthSideways(const Shape& shape, float amount);
void moveMouthUp(const Shape& shape, float strength);
// Out of the face below the chin, as long as `step`.
Point2f chinNormal(const Point2f* p, float step);

// 1 while the far half of the face has room, 0 once the head hides it. `turn_none` and `turn_full` bound the head's
// turn, `eye_none` is what the far eye needs beside the nose. farEyeGate opens sooner.
double farSideGate(const Point2f* p, double turn_none = 0.67, double turn_full = 0.55, double eye_none = 0.118);
float farEyeGate(const Point2f* p, double turn_none = 0.67, double turn_full = 0.55, double eye_none = 0.118);
float profileGate(const Shape& shape);  // the first, with room beside the mouth, too

// A preview's coefficient, which follows the head's turn.
struct Turning {
  double linear = 0, square = 0, constant = 0;
  float at(float yaw) const { return float(linear * yaw + square * yaw * yaw + constant); }
};

// One point's coefficient in all variants. 0: the variant leaves the point alone.
struct Shares {
  Turning preview;
  float capture[4];    // for the rotation classes 0 to 3
  bool fades = false;  // the preview falls from the first capture value to 0 on the first steps of a turn

  float at(Variant variant, float yaw) const {
    if (variant != kPreview) return capture[variant - kRot0Capture];
    return fades && yaw < 0.27f ? capture[0] * (1 - yaw / 0.27f) : preview.at(yaw);
  }
};

// The line from chin to brow, prolonged by its own length at both ends.
struct Midline {
  Point2f ends[2];
  Point2f normal;  // to the image's right

  explicit Midline(const Point2f* p);
  // Positive left of the line.
  float distanceTo(Point2f point) const { return float(distanceToPolyline(ends, point)); }
};

}  // namespace portrait_ed
