#include "face/attributes/attributes.h"

#include <algorithm>
#include <cmath>

#include "data/embedded.h"
#include "face/attributes/estimate.h"
#include "platform/result.h"
#include "platform/saturate.h"

namespace {

// Age groups of the network.
struct AgeGroup {
  float centre, lowest, highest, spread;
};
constexpr AgeGroup kGroups[7] = {{3, 1, 5, 4},     {10.5f, 6, 15, 9}, {20.5f, 16, 25, 9}, {30.5f, 26, 35, 5},
                                 {42, 36, 48, 24}, {54, 49, 60, 24},  {60, 61, 80, 19}};

face::NetStream Stream(const char* name) {
  const EmbeddedBytes file = EmbeddedFile(name);
  return {reinterpret_cast<const float*>(file.data), static_cast<int64_t>(file.size / sizeof(float))};
}

// Gender and age group are the first two decisions, the years the only output.
bool Fits(const FaceAttrNet* net) {
  constexpr face::FaceCut kCut;
  return face::LayerShapeOf(net, face::LayerKind::kInput, 0) == face::LayerShape{3, kCut.height, kCut.width} &&
         face::LayerCount(net, face::LayerKind::kArgMax) == 2 && face::LayerCount(net, face::LayerKind::kOutput) == 1 &&
         face::LayerShapeOf(net, face::LayerKind::kOutput, 0).size() == 1 &&
         face::LayerShapeOf(net, face::LayerKind::kSoftmax, face::LayerCount(net, face::LayerKind::kSoftmax) - 1) ==
             face::LayerShape{7, 1, 1};
}

// How far from the group's edge, the surer the nearer; never quite on it.
float Distance(float spread, float p) {
  const float r = spread * (1 - p) / p;
  return r < 1 ? static_cast<float>(spread * ((1 - p) + 0.1) / p) : r;
}

}  // namespace

int32_t face::AgeOfGroups(const float chances[7], int32_t c) {
  const AgeGroup& group = kGroups[c];
  const float p = chances[c];
  if (!(p > 0)) return SaturatingTruncate<int32_t>(group.lowest);
  const float distance = Distance(group.spread, p);
  if (c == 0 || c == 6) return SaturatingTruncate<int32_t>(std::min(distance + group.lowest, group.highest));
  const bool older = static_cast<float>(chances[c - 1] + 0.00001) < static_cast<float>(chances[c + 1] + 0.00001);
  if (c == 3) {
    constexpr double kLimits[] = {0.94, 0.87, 0.8, 0.6};
    for (int32_t i = 0; i < 4; ++i)
      if (p > kLimits[i]) return older ? 31 + i : 30 - i;
  }
  const float age = std::trunc(older ? group.centre + distance : group.centre - distance);
  return SaturatingTruncate<int32_t>(std::clamp(age, group.lowest, group.highest));
}

int32_t face::DecideAge(const float chances[7], int32_t group, float years) {
  const auto named = SaturatingTruncate<int32_t>(years);
  if (named >= 19 && named <= 41) return named;
  const int64_t age = (static_cast<int64_t>(face::AgeOfGroups(chances, group)) + named) / 2;
  return static_cast<int32_t>(std::max<int64_t>(age, 1));  // of babies the network may name less; 0 is for the unknown
}

face::Estimate FaceAttr_EstimateFace(FaceAttrContext* context, const pixels::View& picture, uint32_t code,
                                     const face::EyePair& eyes) {
  if (!FaceAttr_AlignFace(picture, code, eyes, context->crop)) return {};
  FaceAttrNet* net = context->net;
  int32_t decisions[2];  // gender, age group
  float years;
  FAN_Forward(net, context->crop->data, context->crop->pitch, decisions, nullptr, &years);
  const float* chances =
      face::LayerValuesOf(net, face::LayerKind::kSoftmax, face::LayerCount(net, face::LayerKind::kSoftmax) - 1);
  return {face::DecideAge(chances, decisions[1], years), decisions[0]};
}

FaceAttrContext::~FaceAttrContext() {
  video.Wait();
  FAN_Free(memory, net);
  FAN_FreeImage(memory, &crop);
}

Result FaceAttr_Init(TMemHandle memory, FaceAttrContext** estimator) {
  if (estimator == nullptr || *estimator != nullptr) return kFaceInvalidArgument;
  if (!EmbeddedFile("networks/face_attr.proto")) return kErrorNotThere;
  Made<FaceAttrContext> made = Make<FaceAttrContext>(memory);
  if (made == nullptr) return kFaceNoMemory;
  made->memory = memory;
  const face::NetStream tokens = Stream("networks/face_attr.proto"), weights = Stream("networks/face_attr.param");
  if (tokens.count == 0) return kErrorNotThere;
  TRY(FAN_Load(memory, tokens, weights, &made->net));
  if (!Fits(made->net)) return kFaceBadNetwork;
  constexpr face::FaceCut kCut;
  made->crop = FAN_CreateImage(memory, kCut.height, kCut.width, 3, face::kSampleBytes);
  if (made->crop == nullptr) return kFaceNoMemory;
  *estimator = made.release();
  return kOk;
}

int32_t FaceAttr_Uninit(TMemHandle memory, FaceAttrContext** estimator) {
  if (estimator == nullptr || *estimator == nullptr) return kFaceInvalidArgument;
  Unmake(memory, *estimator);
  *estimator = nullptr;
  return kOk;
}

Result face::CheckCall(const FaceAttrContext* context, const ImageDesc* picture, const FaceAttr_FaceInput* faces,
                       const int32_t* const eyes[4], const FaceAttr_Result* result) {
  if (context == nullptr || picture == nullptr || faces == nullptr || result == nullptr) return kFaceInvalidArgument;
  if (std::any_of(eyes, eyes + 4, [](const int32_t* values) { return values == nullptr; })) return kFaceInvalidArgument;
  constexpr uint32_t kFormats[] = {BELVISTA_BGR888, BELVISTA_YUYV, BELVISTA_I420,
                                   BELVISTA_YV12,   BELVISTA_NV12, BELVISTA_NV21};
  const bool known = std::find(std::begin(kFormats), std::end(kFormats), picture->format) != std::end(kFormats);
  const pixels::View view = face::LookAt(*picture);
  if (!known || view.layout == nullptr) return kFaceInvalidArgument;
  for (int p = 0; p < view.layout->planes; ++p)
    if (picture->pitch[p] < 1) return kFaceInvalidArgument;
  if (faces->code == nullptr || faces->box == nullptr || faces->count < 0 || faces->count > kFaceAttrMost)
    return kFaceInvalidArgument;
  return kOk;
}

Result FaceAttr_EstimateFaces(TMemHandle, FaceAttrContext* context, const ImageDesc* picture,
                              const FaceAttr_FaceInput* faces, const int32_t* ax, const int32_t* ay, const int32_t* bx,
                              const int32_t* by, FaceAttr_Result* result) {
  const int32_t* const eyes[4] = {ax, ay, bx, by};
  TRY(face::CheckCall(context, picture, faces, eyes, result));
  context->video.Wait();  // its thread uses the same network
  const pixels::View view = face::LookAt(*picture);
  for (int32_t i = 0; i < faces->count; ++i) {
    face::Estimate estimate;
    if (faces->code[i] != 0)
      estimate =
          FaceAttr_EstimateFace(context, view, static_cast<uint32_t>(faces->code[i]), {ax[i], ay[i], bx[i], by[i]});
    context->age[i] = estimate.age;
    context->gender[i] = estimate.gender;
  }
  *result = {context->age, context->gender, faces->count};
  return kOk;
}
