// The ground of all makeup: what the engine knows of one face, its regions and irises. The makeup features draw on it.
//
// Order: MK_Create; for each frame MK_SetImage, MK_LoadMaterialPack, MK_SetFaceLandmarks, MK_SetMouthPoints; then a
// feature's setters and its process; MK_Destroy. A context belongs to one thread at a time. It keeps pointers to
// templates and packs, which stay the caller's.
//
// Not there yet: contexts cannot be created, and every call answers kErrorNotThere.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "makeup/regions.h"
#include "makeup/template.h"
#include "platform/memory.h"
#include "platform/result.h"

struct MkPointList {
  const float (*points)[2];
  int64_t count;
};

// One iris in image pixels; radius 0 means none.
struct IrisCircle {
  int32_t x, y;
  int64_t radius;
};

Result MK_Create(TMemHandle memory, MakeupContext** out);
void MK_Destroy(MakeupContext* context);
const VersionInfo* MK_GetVersion();  // null: the module is not there

Result MK_SetImage(MakeupContext* context, const ImageDesc* image);
Result MK_SetOption(MakeupContext* context, int64_t value);
Result MK_SetFaceMask(MakeupContext* context, const ImageDesc* mask);
Result MK_SetMouthPoints(MakeupContext* context, const MkPointList* outer, const MkPointList* inner, int64_t kind);
Result MK_LoadMaterialPack(MakeupContext* context, const uint8_t* pack, int64_t length);

// Irises.
const VersionInfo* QIRIS_GetVersion();
Result QIRIS_SetEyeInfo(MakeupContext* context, const IrisCircle* left, const IrisCircle* right);
