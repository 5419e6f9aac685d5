// Skin masks: for every pixel, whether it is skin. Smoothing, tone, foundation and the removal of blemishes touch only
// what these masks show. Three ways lead to one:
//   by colour       a table of skin colours; any frame, video too           SkinMask_ProcessColorImage, …ColorVideo
//   by network      a segmentation network; whole still pictures            SkinMask_SegCreate, …Process, …Release
//   round a face    colours learned from the face itself, then a graph cut  SkinMask_ProcessImage, …ProcessVideo
// The calls and their records are declared beside the kit that asks for them. A context serves one thread at a time,
// with one exception: still images whose mask is the caller's may be processed side by side on one context.
#pragma once

#include "kit/corvane/ports.h"

// Results of this component, beside kErrorInvalidArgument (a size, or no skin at all) and kErrorNoMemory.
inline constexpr Result kSkinMaskFlatFace = -4000;          // a video face without width
inline constexpr Result kSkinMaskFlatFrame = -4001;         // a video frame far wider than high; a cut without skin
inline constexpr Result kSkinMaskInvalidParameter = -4002;  // sizes that do not fit together
inline constexpr Result kSkinMaskNullPointer = -4003;
inline constexpr Result kSkinMaskUnsupportedFormat = -4004;
inline constexpr Result kSkinMaskNoFace = -4005;
inline constexpr Result kSkinMaskTooLarge = -4007;  // more pixels than a graph cut takes
inline constexpr Result kSkinMaskTooManyFaces = -4008;
inline constexpr Result kSkinMaskWrongMask = -4009;  // the caller's mask does not fit the image
