// The makeup that a person sees on skin and lips: lipstick, lip beauty, eye shadow and blush. Each feature has its
// setters and a process call, which work on the context of one face (makeup/makeup.h).
//
// Not there yet: eye shadow answers kErrorNotThere.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "makeup/makeup.h"
#include "platform/result.h"

// Lips. Lipstick draws its light (level 2, 0 to 100) and then its colour (level, 0 to 100); `value` draws nothing. Lip
// beauty fills up the lips' own red (level, 0 to 100) and their saturation (second level, negative: less of it).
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
