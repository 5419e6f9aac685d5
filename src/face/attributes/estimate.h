// The estimator's state, and the estimate of one face.
#pragma once

#include <cstdint>

#include "face/attributes/align.h"
#include "face/attributes/attributes.h"
#include "face/attributes/net.h"
#include "face/attributes/tracks.h"

inline constexpr int32_t kFaceAttrMost = 50;  // faces

struct FaceAttrContext {
  TMemHandle memory = nullptr;
  FaceAttrNet* net = nullptr;
  int32_t age[kFaceAttrMost] = {}, gender[kFaceAttrMost] = {};  // the last call's results
  FAN_Image* crop = nullptr;                                    // the face that the network sees
  face::AgeVideo video;

  ~FaceAttrContext();
};

namespace face {

// Years from the network's seven age groups alone, and with the years it names itself.
int32_t AgeOfGroups(const float chances[7], int32_t group);
int32_t DecideAge(const float chances[7], int32_t group, float years);

struct Estimate {
  int32_t age = 0, gender = -1;
};

}  // namespace face

face::Estimate FaceAttr_EstimateFace(FaceAttrContext* context, const pixels::View& picture, uint32_t code,
                                     const face::EyePair& eyes);

namespace face {

// 0, or 2 for arguments that no call takes.
Result CheckCall(const FaceAttrContext* context, const ImageDesc* picture, const FaceAttr_FaceInput* faces,
                 const int32_t* const eyes[4], const FaceAttr_Result* result);

}  // namespace face
