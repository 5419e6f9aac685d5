#include "features/facecolor/facecolor.h"

Result FaceColor_Init(TMemHandle, uint64_t, FaceColorContext** out) {
  if (out != nullptr) *out = nullptr;
  return kErrorNotThere;
}
void FaceColor_Uninit(FaceColorContext*) {}
Result FaceColor_SetFrame(FaceColorContext*, const ImageDesc*, const FaceColorFaces*) { return kErrorNotThere; }
Result FaceColor_Process(FaceColorContext*, const ImageDesc*, const FaceColorResult*, int64_t, int64_t) {
  return kErrorNotThere;
}
