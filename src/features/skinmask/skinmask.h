// Skin masks: for every pixel, whether it is skin. Smoothing, tone, foundation and the removal of blemishes touch only
// what these masks show. Three ways lead to one:
//   by colour       a table of skin colours; any frame, video too           SkinMask_ProcessColorImage, …ColorVideo
//   by network      a segmentation network; whole still pictures            SkinMask_SegCreate, …Process, …Release
//   round a face    colours learned from the face itself, then a graph cut  SkinMask_ProcessImage, …ProcessVideo
// The calls and their records are declared beside the kit that asks for them.
#pragma once

#include "kit/corvane/ports.h"
