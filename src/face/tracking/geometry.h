// Points, boxes and maps between the picture and the crops that the landmark networks see.
#pragma once

#include <cstdint>

struct LT_Point {
  float x, y;
};

// A point (x, y) maps to (m[0] x + m[1] y + m[2], m[3] x + m[4] y + m[5]).
struct LT_Map {
  double m[6];
};

// A point (u, v) maps to (a u - b v + tx, b u + a v + ty).
struct LT_Similarity {
  float a, b, tx, ty;
};

struct LT_Box {
  int32_t left, top, width, height;
};

// The least-squares similarity that takes the templates to the targets, over pairs `first` to `last`. It works on whole
// pixels: rounded, or truncated when weights or a mask are given. Pairs with a mask of 0 are left out. All 0 when the
// templates are one point.
LT_Similarity LT_FitSimilarity(const LT_Point* targets, const LT_Point* templates, const float* weights,
                               const uint32_t* mask, int32_t first, int32_t last);
LT_Map LT_MapOf(const LT_Similarity& similarity);

LT_Map LT_RotationAboutCentre(int32_t width, int32_t height, double angle);  // radians; turns x towards y
// From a frame in which a face stands upright to the frame in which it lies as its orientation code says (1 to 4). The
// sizes are the upright frame's.
LT_Map LT_QuarterTurn(int32_t width, int32_t height, uint32_t code);
void LT_RotatePointsByCode(LT_Point* out, const LT_Point* in, int32_t count, int32_t width, int32_t height,
                           uint32_t code);  // may be in place
// From a crop's pixels to the box it was cut from.
LT_Map LT_ScaleMap(const LT_Box& box, int32_t crop_width, int32_t crop_height);
LT_Map LT_ComposeAffine(const LT_Map& a, const LT_Map& b);  // first b, then a
LT_Map LT_InvertAffine(const LT_Map& map);

LT_Point LT_Apply(const LT_Map& map, LT_Point point);
void LT_ApplyAffine(LT_Point* out, const LT_Point* in, int32_t count, const LT_Map& map);  // may be in place

bool LT_AllFinite(const LT_Point* points, int32_t count);
LT_Point LT_Mean(const LT_Point* points, int32_t count);
float LT_Distance(LT_Point a, LT_Point b);
// A square round the points, `factor` times as large as they need.
LT_Box LT_BoxAroundPoints(const LT_Point* points, int32_t count, float factor);

float LT_AngleOf(LT_Point from, LT_Point to);  // radians
float LT_RollFromEyes(const LT_Point points[226]);
// How far the line from the nose's root to the chin is turned from straight down.
float LT_AxisAngle(LT_Point nose_root, LT_Point chin);

// Two points that change places in a mirror image.
struct LT_Swap {
  uint8_t a, b;
};
void LT_MirrorPoints(LT_Point* points, int32_t count, int32_t width, const LT_Swap* swaps, int32_t swap_count);
