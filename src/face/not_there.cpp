#include "face/attributes/attributes.h"

int32_t FaceAttr_Init(TMemHandle, FaceAttrContext**) { return 4; }
int32_t FaceAttr_Uninit(TMemHandle, FaceAttrContext**) { return 2; }
int32_t FaceAttr_EstimateFaces(TMemHandle, FaceAttrContext*, const ImageDesc*, const FaceAttr_FaceInput*,
                               const int32_t*, const int32_t*, const int32_t*, const int32_t*, FaceAttr_Result*) {
  return 2;
}
int32_t FaceAttr_EstimateWithLandmarks(TMemHandle, FaceAttrContext*, const ImageDesc*, const FaceAttr_FaceInput*,
                                       const int32_t*, const int32_t*, const int32_t*, const int32_t*,
                                       FaceAttr_Result*) {
  return 2;
}
