// Age and gender of faces, from the picture and the middles of their eyes.
//
//   FaceAttr_Init(memory, &estimator);
//   FaceAttr_EstimateFaces(memory, estimator, &picture, &faces, ax, ay, bx, by, &result);
//   FaceAttr_Uninit(memory, &estimator);
//
// The results stand in face/codes.h. One caller thread at a time.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "face/codes.h"
#include "platform/memory.h"

struct FaceAttrContext;

struct FaceAttr_FaceInput {
  const int32_t (*box)[4];  // left, top, right, bottom
  const int32_t* code;      // eyes to mouth point down in 1, right in 2, left in 3, up in 4; 0: this face is left out
  int32_t count;            // up to 50
};

// The arrays are the estimator's and hold until its next call.
struct FaceAttr_Result {
  int32_t* age;     // years; 0 when not known
  int32_t* gender;  // 0 male, 1 female, -1 not known
  int32_t count;
};

Result FaceAttr_Init(TMemHandle memory, FaceAttrContext** estimator);  // *estimator must be null
int32_t FaceAttr_Uninit(TMemHandle memory, FaceAttrContext** estimator);

// The four arrays hold x and y of one eye and of the other, in pixels, an entry a face. Pictures as 0x201, 0x501,
// 0x601, 0x605, 0x801 or 0x802.
Result FaceAttr_EstimateFaces(TMemHandle memory, FaceAttrContext* estimator, const ImageDesc* picture,
                              const FaceAttr_FaceInput* faces, const int32_t* ax, const int32_t* ay, const int32_t* bx,
                              const int32_t* by, FaceAttr_Result* result);

// The same for the frames of a video: never waits for the network, answers with what a thread has found out so far.
Result FaceAttr_EstimateWithLandmarks(TMemHandle memory, FaceAttrContext* estimator, const ImageDesc* picture,
                                      const FaceAttr_FaceInput* faces, const int32_t* ax, const int32_t* ay,
                                      const int32_t* bx, const int32_t* by, FaceAttr_Result* result);
