// Points, boxes and maps between the picture and the crops that the landmark networks see.
#pragma once

#include <cstdint>

namespace face {

struct Point {
  float x, y;
};

// A point (x, y) maps to (m[0] x + m[1] y + m[2], m[3] x + m[4] y + m[5]).
struct Map {
  double m[6];
};

// A point (u, v) maps to (a u - b v + tx, b u + a v + ty).
struct Similarity {
  float a, b, tx, ty;
};

struct Box {
  int32_t left, top, width, height;
};
Map MapOf(const Similarity& similarity);
// From a frame in which a face stands upright to the frame in which it lies as its orientation code says (1 to 4). The
// sizes are the upright frame's.
Map QuarterTurn(int32_t width, int32_t height, uint32_t code);

Point Apply(const Map& map, Point point);

bool AllFinite(const Point* points, int32_t count);
Point Mean(const Point* points, int32_t count);
float Distance(Point a, Point b);

float AngleOf(Point from, Point to);  // radians

// Two points that change places in a mirror image.
struct Swap {
  uint8_t a, b;
};

}  // namespace face

// The least-squares similarity that takes the templates to the targets, over pairs `first` to `last`. It works on whole
// pixels: rounded, or truncated when weights or a mask are given. Pairs with a mask of 0 are left out. All 0 when the
// templates are one point.
face::Similarity LT_FitSimilarity(const face::Point* targets, const face::Point* templates, const float* weights,
                                  const uint32_t* mask, int32_t first, int32_t last);

face::Map LT_RotationAboutCentre(int32_t width, int32_t height, double angle);  // radians; turns x towards y
void LT_RotatePointsByCode(face::Point* out, const face::Point* in, int32_t count, int32_t width, int32_t height,
                           uint32_t code);  // may be in place
// From a crop's pixels to the box it was cut from.
face::Map LT_ScaleMap(const face::Box& box, int32_t crop_width, int32_t crop_height);
face::Map LT_ComposeAffine(const face::Map& a, const face::Map& b);  // first b, then a
face::Map LT_InvertAffine(const face::Map& map);
void LT_ApplyAffine(face::Point* out, const face::Point* in, int32_t count, const face::Map& map);  // may be in place
// A square round the points, `factor` times as large as they need.
face::Box LT_BoxAroundPoints(const face::Point* points, int32_t count, float factor);
float LT_RollFromEyes(const face::Point points[226]);
// How far the line from the nose's root to the chin is turned from straight down.
float LT_AxisAngle(face::Point nose_root, face::Point chin);
void LT_MirrorPoints(face::Point* points, int32_t count, int32_t width, const face::Swap* swaps, int32_t swap_count);
