// Not there yet.
#include "features/makeup/makeup.h"

const VersionInfo* Lip_GetLipstickVersion() { return nullptr; }
Result Lip_SetModeFlag(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetMaterialImage(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result Lip_SetLipstickLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetLipstickLevel2(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetLipstickValue(MakeupContext*, int64_t) { return kErrorNotThere; }
Result Lip_SetLipstickColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result Lip_ProcessLipstick(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
