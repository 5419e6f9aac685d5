// What the detector, the tracker and the estimator of age and gender answer beside kOk.
#pragma once

#include "platform/result.h"

inline constexpr int kFaceNoNetwork = 1;        // it is missing from the library
inline constexpr int kFaceInvalidArgument = 2;  // also: a value out of range
inline constexpr int kFaceNoPixels = 3;         // a pixel format that the detector's networks cannot be fed from
inline constexpr int kFaceNoMemory = 4;         // the tracker's answer to a null argument, too
inline constexpr int kFaceBadNetwork = 5;
