#include "features/eyes/eyes.h"

const VersionInfo* EyeBright_GetVersion() { return nullptr; }
const VersionInfo* EyeLight_GetVersion() { return nullptr; }
const VersionInfo* PupilLine_GetVersion() { return nullptr; }
const VersionInfo* BrowDye_GetVersion() { return nullptr; }
const VersionInfo* Eyebrow_GetVersion() { return nullptr; }
const VersionInfo* EyeLash_GetVersion() { return nullptr; }
const VersionInfo* EyeLiner_GetVersion() { return nullptr; }
const VersionInfo* EyeColor_GetVersion() { return nullptr; }
const VersionInfo* ContactLens_GetVersion() { return nullptr; }
const VersionInfo* CatchLight_GetVersion() { return nullptr; }
Result EyeBright_SetLevels(CorvaneContext*, const int64_t*, const int64_t*, const int64_t*) { return kErrorNotThere; }
Result EyeBright_Process(CorvaneContext*, const BK_Image*, BK_Image*) { return kErrorNotThere; }
Result EyeLight_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result EyeLight_SetMode(CorvaneContext*, int64_t) { return kErrorNotThere; }
Result EyeLight_SetTextures(CorvaneContext*, const BK_Image*, const BK_Image*, const BK_Image*) {
  return kErrorNotThere;
}
Result EyeLight_Process(CorvaneContext*, const BK_Image*, BK_Image*) { return kErrorNotThere; }
Result PupilLine_SetLevels(CorvaneContext*, const int64_t*) { return kErrorNotThere; }
Result PupilLine_Process(CorvaneContext*, const BK_Image*, BK_Image*) { return kErrorNotThere; }
Result Eyebrow_SetLevels(CorvaneContext*, const int64_t*, const int64_t*) { return kErrorNotThere; }
Result Eyebrow_Process(CorvaneContext*, BK_Image*) { return kErrorNotThere; }
Result BrowDye_SetParams(CorvaneContext*, const uint32_t*, const int64_t*) { return kErrorNotThere; }
Result BrowDye_Process(CorvaneContext*, BK_Image*) { return kErrorNotThere; }
Result EyeColor_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeColor_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result EyeColor_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeColor_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result ContactLens_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result ContactLens_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result ContactLens_SetTemplate(MakeupContext*, const MakeupTemplate*, int64_t) { return kErrorNotThere; }
Result ContactLens_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result CatchLight_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result CatchLight_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result CatchLight_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result EyeLiner_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLiner_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result EyeLiner_SetLowerEnabled(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLiner_SetUpperTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLiner_SetLowerTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLiner_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result EyeLash_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLash_SetColor(MakeupContext*, uint32_t) { return kErrorNotThere; }
Result EyeLash_SetLowerEnabled(MakeupContext*, int64_t) { return kErrorNotThere; }
Result EyeLash_SetUpperTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLash_SetLowerTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result EyeLash_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
Result DoubleEyelid_SetLevel(MakeupContext*, int64_t) { return kErrorNotThere; }
Result DoubleEyelid_SetTemplate(MakeupContext*, const MakeupTemplate*) { return kErrorNotThere; }
Result DoubleEyelid_Process(MakeupContext*, ImageDesc*) { return kErrorNotThere; }
