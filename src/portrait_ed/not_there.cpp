#include "platform/result.h"
#include "portrait_ed/portrait_ed.h"

namespace portrait_ed {

const VersionInfo* getVersion() { return nullptr; }
int getModifierVersion(char[10], const char*) { return kErrorNotThere; }
int createPortraitEditor(void*, PortraitEditor** out, const char*) {
  if (out != nullptr) *out = nullptr;
  return kErrorNotThere;
}
int destroyPortraitEditor(PortraitEditor**) { return kErrorNotThere; }
int processPortrait(PortraitEditor*, ImageDesc*, const FaceInput*, const FaceLevels*, int, int) {
  return kErrorNotThere;
}

}  // namespace portrait_ed
