#include "features/makeup/makeup.h"

const VersionInfo* Lip_GetLipstickVersion() { return nullptr; }
const VersionInfo* Lip_GetLipBeautyVersion() { return nullptr; }
Result Lip_SetModeFlag(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetMaterialImage(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result Lip_SetLipstickLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetLipstickLevel2(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetLipstickValue(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetLipstickColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result Lip_SetBeautyLevels(MakeupContext*, int64_t, int64_t) { return kErrorNotThere; }
Result Lip_ProcessLipstick(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result Lip_ProcessLipBeauty(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
const VersionInfo* EyeShadow_GetVersion() { return nullptr; }
Result EyeShadow_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetLevels(MakeupContext*, const int64_t*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetLevels2(MakeupContext*, const int64_t*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetLevel3(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetColors(MakeupContext*, const uint32_t*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetOption(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeShadow_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeShadow_SetTemplate2(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeShadow_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
const VersionInfo* Blush_GetVersion() { return nullptr; }
Result Blush_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Blush_SetLevels(MakeupContext*, const int64_t*, int64_t) { return kErrorNotThere; }
Result Blush_SetColors(MakeupContext*, const uint32_t*, int64_t) { return kErrorNotThere; }
Result Blush_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result Blush_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
