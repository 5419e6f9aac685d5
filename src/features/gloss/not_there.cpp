#include "features/gloss/gloss.h"

const VersionInfo* SkinGloss_GetVersion() { return nullptr; }
Result SkinGloss_Create(TMemHandle, SkinGlossContext** out) {
  if (out != nullptr) *out = nullptr;
  return kErrorNotThere;
}
void SkinGloss_Destroy(SkinGlossContext*) {}
Result SkinGloss_SetFace(SkinGlossContext*, const SkinGlossFace*, const GlossTemplate*, uint32_t) {
  return kErrorNotThere;
}
Result SkinGloss_SetLevels(SkinGlossContext*, const uint32_t[4], uint32_t) { return kErrorNotThere; }
Result SkinGloss_Process(SkinGlossContext*, const ImageDesc*) { return kErrorNotThere; }
