// What an engine holds. Its own files, its tests and the gallery look inside; everyone else calls engine.h.
#pragma once

#include <cstdint>

#include "corvane/corvane.h"
#include "engine/engine.h"
#include "engine/log.h"
#include "features/makeup/makeup.h"
#include "features/salon/salon.h"
#include "features/skin/smoothing/skin_soften.h"

namespace portrait_ed {
class PortraitEditor;
}

struct EngineLandmarks {
  float point[154][2];
  int64_t count;  // 0: a face without landmarks
  int64_t hidden[154];
};

// Decodes one picture of a configuration buffer: 8 bits a pixel, or 24. The plane comes from `memory`. 0: done.
using NimbrelImageDecoder = int64_t (*)(TMemHandle memory, const uint8_t* data, int64_t length, uint8_t** plane,
                                        int64_t* width, int64_t* height, int64_t* bits_per_pixel);

struct EngineContext {
  TMemHandle mem_mgr = nullptr;
  const uint8_t* default_pack = nullptr;  // makeup materials that every makeup context starts with; may be null
  int64_t default_pack_size = 0;
  const uint8_t* model_buffer = nullptr;  // the application object's
  int64_t model_size = 0;
  NimbrelImageDecoder image_decoder = nullptr;
  int64_t option = 1;

  // The picture that was prepared last.
  ImageDesc frame_image = {};
  uint32_t frame_flags = 0;  // with the landmark mode that its faces allow
  FeatureSettings settings = {};
  int64_t deblemish_refine = 0;
  int64_t depouch_modes[10] = {};
  int64_t face_count = 0;
  FaceRect face_rects[10] = {};
  int64_t face_roll[10] = {}, face_yaw[10] = {}, face_pitch[10] = {}, face_valid[10] = {}, face_reserved[10] = {};
  LandmarkSet face_landmark_views[10] = {};
  EyeRecord eye_records[10] = {};
  EngineLandmarks tracked_landmarks[10] = {};  // as they came
  EngineLandmarks feature_landmarks[10] = {};  // the first 122 of each face, held inside the picture
  int64_t has_soften_face_info = 0;
  SkinSoftenFaceInfo soften_face_info[10] = {};
  EngineImage skin_mask_view = {};  // grey: what the segmentation network saw as skin; no pixels when there is no mask

  // Owned, and kept from picture to picture.
  int64_t corvane_mode = 0;
  CorvaneContext* corvane = nullptr;
  MakeupContext* shared_makeup = nullptr;
  MakeupContext* face_makeup[10] = {};
  SkinGlossContext* skin_gloss = nullptr;                  // video only
  portrait_ed::PortraitEditor* portrait_editor = nullptr;  // video only

  // From configuration buffers.
  char config_label[64] = {};
  MakeupTemplate templates[14] = {};
};

void Nimbrel_FreeTemplate(TMemHandle memory, MakeupTemplate* material);
// Makeup contexts may point into templates: forget them before a template goes. The next picture makes them anew.
void DropFaceMakeup(EngineContext* engine);
void DropMakeup(EngineContext* engine);  // also the context that all faces share

// ---- Image records -------------------------------------------------------------------------------------------------

// The picture with the engine's format number; formats that it cannot work on get 0 and no planes.
EngineImage Nimbrel_ConvertImage(const ImageDesc* image);
// The picture with the makeup engine's format number; other formats keep theirs.
ImageDesc Nimbrel_ToMakeupImage(const ImageDesc* image);
