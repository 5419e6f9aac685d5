// The ground of all makeup: what the engine knows of one face, its regions and irises. The makeup features draw on it.
//
// Order: MK_Create; for each frame MK_SetImage, MK_LoadMaterialPack, MK_SetFaceLandmarks, MK_SetMouthPoints; then a
// feature's setters and its process; MK_Destroy. A context belongs to one thread at a time. It keeps pointers to
// templates, packs and the picture, which stay the caller's.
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
const VersionInfo* MK_GetVersion();

Result MK_SetImage(MakeupContext* context, const ImageDesc* image);
Result MK_SetOption(MakeupContext* context, int64_t value);
// Grey, in the picture's size or a fraction of it: where the face is. Copied, and forgotten with the next picture.
Result MK_SetFaceMask(MakeupContext* context, const ImageDesc* mask);
// 11 points around the lips and 4 around their opening, in place of the landmarks' own; `kind` is 4.
Result MK_SetMouthPoints(MakeupContext* context, const MkPointList* outer, const MkPointList* inner, int64_t kind);
// Fills the templates of the features. kErrorInvalidArgument at the first record that is damaged; those before it
// count.
Result MK_LoadMaterialPack(MakeupContext* context, const uint8_t* pack, int64_t length);

// Irises.
const VersionInfo* QIRIS_GetVersion();
Result QIRIS_SetEyeInfo(MakeupContext* context, const IrisCircle* left, const IrisCircle* right);
