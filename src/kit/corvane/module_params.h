// Settings of the skin, eye and brow features that work on a CorvaneContext. Each module's setters write its block, its
// process call reads it. Pointers refer to arrays of the caller with an entry for each face; they are null until set.
#pragma once

#include <cstdint>

#include "kit/image.h"

struct DeblemishParams {
  int64_t strength = 100;    // of the fill
  int64_t sensitivity = 50;  // of the search for spots
  int64_t refine = 0;        // 1: wider eye zones, spot regions refined
  int64_t region = 0;        // 1: look on the cheeks only
  int64_t quick = 0;         // 1: one search, two fill passes
};

struct DepouchParams {
  const int64_t* levels = nullptr;
  const int64_t* modes = nullptr;  // 1: lift the region and smooth it; 0: smooth softly and correct the colour
};

struct SilkwormParams {
  const int64_t* levels = nullptr;
};

struct EyeBrightParams {
  const int64_t* whitening = nullptr;
  const int64_t* iris = nullptr;
  const int64_t* sharpening = nullptr;
};

struct PupilLineParams {
  const int64_t* levels = nullptr;
};

struct EyeLightParams {
  const int64_t* levels = nullptr;
  int64_t mode = 0;  // 0 or 1
  BK_Image textures[3] = {};

  // Carried from frame to frame, a face each. Negative floats: none yet.
  int64_t mirror[10] = {};
  int64_t store_gain[10] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
  float angle[10] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
  float previous_angle[10] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
  float gain[10] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
  float previous_gain[10] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
};

struct TeethParams {
  const int64_t* levels = nullptr;
};

struct EyebrowParams {
  const int64_t* contrast = nullptr;
  const int64_t* saturation = nullptr;
};

struct BrowDyeParams {
  const uint32_t* colours = nullptr;  // red in bits 0 to 7
  const int64_t* levels = nullptr;
};

struct AntiShineParams {
  const int64_t* levels = nullptr;
  int64_t strength = 50;
};

struct AutoSkinToneParams {
  int32_t blackLevelState = -1;  // smoothed over the frames of a video; negative: none measured yet
  const int64_t* levels = nullptr;
  int64_t tintStrength = 0;
  int64_t tintBalance = 50;  // above 50 rosier, below cooler
  int64_t blackStrength = 0;
  int64_t useRegionMask = 0;
  int64_t stillImage = 1;
};

struct SkinToneParams {
  int32_t fairness = 0;
  int32_t vibrance = 0;
  int32_t rosiness = 0;
  int32_t brightness = 0;
  int32_t shadowDepth = 0;
  int64_t largeFrame = 0;      // 1: the video frame has at least 1,555,200 pixels
  int64_t softenHandOver = 0;  // not 0: on video, skin smoothing applies the luma curve
};

struct FoundationParams {
  uint32_t colour = 0xABD7EF;  // red in bits 0 to 7
  const int64_t* levels = nullptr;
  uint32_t mode = 0;
};

struct SkinSoftenParams {
  int64_t mode = 0x103;  // bits 0 to 3 choose the way of smoothing
  int64_t global_level = 50;
  uint64_t colour = 0;
  const int64_t* levels = nullptr;
  int64_t active = 0;  // 1: some face had a level above 0 when they were set
};
