#include "face/attributes/attributes.h"
#include "face/detector/detector.h"
#include "face/tracking/tracker.h"

const LT_Version* LT_GetVersion() {
  static const LT_Version version = {2, 1, 12523, 66, "2.1.12523.66", "", ""};
  return &version;
}
int32_t LT_Init(TMemHandle, LT_Context** tracker, LT_FrameResult** result, int32_t, void*) {
  *tracker = nullptr;
  *result = nullptr;
  return 4;
}
int32_t LT_Uninit(TMemHandle, LT_Context**, LT_FrameResult**) { return 0; }
int32_t LT_SetMode(TMemHandle, LT_Context*, uint32_t) { return 4; }
int32_t LT_SetDetectScale(LT_Context*, int32_t) { return 4; }
int32_t LT_Process(TMemHandle, LT_Context*, const ImageDesc*, uint32_t, int32_t, LT_FrameResult*) { return 4; }
void LT_PickPoints154(const float (*)[2], float (*)[2]) {}

int32_t FD_Create(TMemHandle, FaceDetector** detector, int64_t, int32_t, int32_t) {
  if (detector != nullptr) *detector = nullptr;
  return 4;
}
void FD_Destroy(TMemHandle, FaceDetector*) {}
int32_t FD_SetLevel(FaceDetector*, int32_t) { return 2; }
int32_t FD_SetThreshold(FaceDetector*, int32_t, float) { return 2; }
int32_t FD_Detect(TMemHandle, FaceDetector*, uint32_t, const ImageDesc*, FD_Result**, const FD_BoxList*,
                  const int32_t*) {
  return 2;
}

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
