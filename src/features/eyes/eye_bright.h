// The steps of eye brightening. The door is in eyes.h.
#pragma once

#include "features/eyes/eye_region.h"

// Lifts the white of an eye and gives its iris depth. Levels 0 to 100.
Result EyeBright_ToneEye(TMemHandle memory, const eyes::EyeRegion& eye, int64_t whitening, int64_t iris);

// Darkens below the knee and lifts above it. kErrorGeneral for a knee outside 1 to 254.
Result EyeBright_BuildToneCurve(int32_t knee, float exponent, uint8_t curve[256]);

// For faces whose eyes the makeup engine can't outline: finds them as the holes in the face's skin, brightens them and
// gives their irises depth, all at one level.
Result EyeBright_ProcessFaceFallback(TMemHandle memory, const BK_Image& frame, const int32_t face[4],
                                     const float (*landmarks)[2], const eyes::Iris irises[2], int64_t level);
