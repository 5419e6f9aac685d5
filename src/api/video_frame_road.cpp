#include "api/video_frame_road.h"

#include <algorithm>

#include "engine/log.h"
#include "engine/reshape_names.h"
#include "platform/result.h"

namespace {

// Children, men, others: the columns of the level table.
int ColumnOf(uint32_t age, uint32_t gender) { return age >= 1 && age <= 5 ? 0 : age >= 6 && gender == 0 ? 1 : 2; }

// The application's levels; where it set none, the table's for the face. What has a level goes on.
void FillLevels(const FaceFindings& found, const DefaultLevelTable& table, FeatureSettings* settings) {
  FeatureSettings preset = {};
  for (int face = 0; face < found.faces.count; ++face)
    ApplyLevelTable(table, face, ColumnOf(found.age[face], found.gender[face]), &preset);
  if (preset.eDeblemish.state == kStateOn) settings->eDeblemish.state = kStateOn;
  for (const BlockRow& block : SettingsBlocks())
    for (const FieldRow& row : block.fields) {
      if (row.field.kind == FieldKind::kPointer) continue;
      for (int face = 0; face < found.faces.count; ++face) {
        const int64_t level = GetValue(preset, row.field, face);
        if (level == 0 || GetValue(*settings, row.field, face) != 0) continue;
        SetValue(settings, row.field, face, level);
        StateOf(settings, row.field) = kStateOn;
      }
    }
}

// The landmark mode that the features need.
FrameFlags ModeFor(const FaceFindings& found, const FeatureSettings& settings) {
  if (found.faces.count == 0) return kFrameNoFaces;
  const bool reshape = std::any_of(std::begin(kReshapeRows), std::end(kReshapeRows),
                                   [&](const ReshapeRow& row) { return StateOf(settings, row.level) == kStateOn; });
  return reshape ? kFrameReshape : kFrameWithIrises;
}

}  // namespace

int32_t VideoFrameRoad::Init() {
  if (engine_ != nullptr) return kOk;
  InstallDefaultCallbacks();
  int32_t result = faces_ != nullptr ? faces_->Start() : kErrorNoMemory;
  if (result == kOk) result = static_cast<int32_t>(Nimbrel_Create(nullptr, &engine_, nullptr, 0));
  if (result != kOk) Uninit();
  return result;
}

void VideoFrameRoad::Uninit() {
  Nimbrel_Destroy(engine_);
  engine_ = nullptr;
  if (faces_ != nullptr) faces_->Stop();
}

int32_t VideoFrameRoad::ProcessFrame(const ImageDesc& frame, const VideoRequest& request, bool faceless,
                                     FaceList* faces_out, FaceAttrList* attributes) {
  if (engine_ == nullptr) return kPublicNotInitialised;
  if (RoadOf(frame.format) != Road::kDirect || !imgconv::IsComplete(frame) || !HasEvenPart(frame))
    return kPublicInvalidArgument;
  ImageDesc part = imgconv::EvenPart(frame);
  FaceFindings found;
  if (const int32_t result = faces_->Find(part, request.orientation, &found); result != kOk) return result;
  Belvista_CopyFacesOut(&found.faces, faces_out, 4);
  FaceAttrList list = {};
  list.count = static_cast<uint32_t>(found.faces.count);
  std::copy_n(found.age, 10, list.age);
  std::copy_n(found.gender, 10, list.gender);
  Belvista_CopyFaceAttrs(&list, attributes, 4);
  if (found.faces.count == 0 && !faceless) return kErrorNoFace;

  FeatureSettings settings = request.asked;
  FillLevels(found, request.levels, &settings);
  LandmarkSet landmarks[10];
  for (int i = 0; i < 10; ++i) landmarks[i] = {found.points[i], 154, found.hidden[i]};
  const uint32_t flags = kFrameVideo | kFrameFaceless | kFrameGuidedMask | ModeFor(found, settings);
  Result result = Nimbrel_PrepareFrame(engine_, &part, &found.faces, landmarks, nullptr, nullptr, nullptr, flags);
  if (result == kOk) result = Nimbrel_ApplyFeatures(engine_, &part, &settings, &part, nullptr, nullptr);
  return static_cast<int32_t>(result);
}
