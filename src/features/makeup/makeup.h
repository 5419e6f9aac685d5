// Makeup: what the engine knows of one face for blush, eye shadow, lipstick and lip beauty, and those four features.
//
// Order: MK_Create; for each frame MK_SetImage, MK_LoadMaterialPack, MK_SetFaceLandmarks, MK_SetMouthPoints; then a
// feature's setters and its process; MK_Destroy. A context belongs to one thread at a time. It keeps pointers to
// templates and packs, which stay the caller's.
//
// Not there yet: contexts cannot be created, and every call answers kErrorNotThere.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "features/makeup/template.h"
#include "kit/corvane/ports.h"  // MakeupContext, MkMask, MK_SetFaceLandmarks, MK_GetEyeMasks, MK_GetMouthMask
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

// Lips.
const VersionInfo* Lip_GetLipstickVersion();
const VersionInfo* Lip_GetLipBeautyVersion();
Result Lip_SetModeFlag(MakeupContext* context, int64_t flag);  // 0 or 0x80
Result Lip_SetMaterialImage(MakeupContext* context, const MakeupTemplate* material);
Result Lip_SetLipstickLevel(MakeupContext* context, int64_t level);
Result Lip_SetLipstickLevel2(MakeupContext* context, int64_t level);
Result Lip_SetLipstickValue(MakeupContext* context, int64_t value);
Result Lip_SetLipstickColor(MakeupContext* context, uint32_t colour);
Result Lip_SetBeautyLevels(MakeupContext* context, int64_t level, int64_t second_level);
Result Lip_ProcessLipstick(MakeupContext* context, ImageDesc* image);
Result Lip_ProcessLipBeauty(MakeupContext* context, ImageDesc* image);

// Eye shadow and blush: up to four layers, a level and a colour each.
const VersionInfo* EyeShadow_GetVersion();
Result EyeShadow_SetLevel(MakeupContext* context, int64_t level);
Result EyeShadow_SetLevels(MakeupContext* context, const int64_t* levels, int64_t count);
Result EyeShadow_SetLevels2(MakeupContext* context, const int64_t* levels, int64_t count);
Result EyeShadow_SetLevel3(MakeupContext* context, int64_t level);
Result EyeShadow_SetColors(MakeupContext* context, const uint32_t* colours, int64_t count);
Result EyeShadow_SetOption(MakeupContext* context, int64_t value);
Result EyeShadow_SetTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result EyeShadow_SetTemplate2(MakeupContext* context, const MakeupTemplate* shape);
Result EyeShadow_Process(MakeupContext* context, ImageDesc* image);

const VersionInfo* Blush_GetVersion();
Result Blush_SetLevel(MakeupContext* context, int64_t level);
Result Blush_SetLevels(MakeupContext* context, const int64_t* levels, int64_t count);
Result Blush_SetColors(MakeupContext* context, const uint32_t* colours, int64_t count);
Result Blush_SetTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result Blush_Process(MakeupContext* context, ImageDesc* image);
