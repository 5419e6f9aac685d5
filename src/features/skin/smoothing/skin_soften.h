// Skin smoothing: evens out skin while pores, lashes and edges stay.
//
// Each frame: SkinSoften_SetMode, SkinSoften_SetLevels, SkinSoften_SetColor, SkinSoften_SetGlobalLevel, then one of the
// two process calls. The context keeps the settings, but the level array stays the caller's and must outlive the
// process call. On a video stream the level of face 0 counts for the whole frame.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "platform/result.h"

struct CorvaneContext;

// What the setters store; an entry for each face behind every pointer, null until set.
struct SkinSoftenParams {
  int64_t mode = 0x103;  // bits 0 to 3 choose the way of smoothing
  int64_t global_level = 50;
  uint64_t colour = 0;
  const int64_t* levels = nullptr;
  int64_t active = 0;  // 1: some face had a level above 0 when they were set
};

// One face's mesh and pose. The caller owns the arrays.
struct SkinSoftenFaceInfo {
  int64_t vertex_count;
  const float (*vertices)[3];
  int64_t triangle_count;
  const uint32_t (*triangles)[3];
  float pose[12];  // rows of [R or t]: camera coordinates = R * vertex + t
  int64_t reserved[5];
};

const VersionInfo* SkinSoften_GetVersion();
// Bits 0 to 3 choose the way; the answer is the mode before, or kErrorInvalidArgument without a context.
int64_t SkinSoften_SetMode(CorvaneContext* context, int64_t mode);
Result SkinSoften_SetLevels(CorvaneContext* context, const int64_t* levels);  // 0 to 100, an entry for each face
// Not a colour: bits 16 to 23, 8 to 15 and 0 to 7 are per cent of the level for the coarse, middle and fine structures
// of still images.
Result SkinSoften_SetColor(CorvaneContext* context, uint64_t colour);
Result SkinSoften_SetGlobalLevel(CorvaneContext* context, int64_t level);  // a negative level changes nothing

// Smooths `destination` in place. Both images have one size and format, and are normally the same.
Result SkinSoften_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);
// Still images only; `faces` has a record for each face of the context.
Result SkinSoften_ProcessWithFaceInfo(CorvaneContext* context, const EngineImage* source,
                                      const SkinSoftenFaceInfo* faces, const EngineImage* destination);
