// Skin tone: lifts and warms the tone of skin. Two features: SkinTone_Process with values of its own, and the automatic
// one, which follows the picture's black level.
//
// Each frame: the setter, then the process call of the same feature; both change the image in place. Values run from 0
// to 100. Level arrays stay the caller's and must outlive the process call.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "platform/result.h"

struct CorvaneContext;

// What the setters store; an entry for each face behind every pointer, null until set.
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

const VersionInfo* SkinTone_GetVersion();

// `largeFrame` 1: a video frame of 1,555,200 pixels or more. `softenHandOver` 1: on video, skin smoothing follows in
// the same frame and applies `brightness` and `shadowDepth`.
Result SkinTone_SetParams(CorvaneContext* context, uint32_t brightness, uint32_t shadowDepth, uint32_t fairness,
                          uint32_t vibrance, uint32_t rosiness, int64_t largeFrame, int64_t softenHandOver);
Result SkinTone_Process(CorvaneContext* context, const EngineImage* image);

// `tintBalance` above 50 shifts towards rose, below towards cool. `useRegionMask` 1: only the faces' skin.
Result SkinTone_SetAutoParams(CorvaneContext* context, const int64_t* levels, int64_t tintStrength, int64_t tintBalance,
                              int64_t useRegionMask, int64_t stillImage, int64_t blackStrength);
Result SkinTone_ProcessAuto(CorvaneContext* context, const EngineImage* image);
