// Face reshaping: moves the face's landmarks by named levels and draws the picture anew through them.
//
// Order: createPortraitEditor, processPortrait for each picture or frame, destroyPortraitEditor. An editor belongs to
// one thread at a time and keeps no pointer to what it was given.
// Calls answer 0 or one of the codes below, with a line in the log. What fails deeper down is thrown: tv::ErrorCode, or
// cereal::Exception.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "platform/result.h"

namespace portrait_ed {

inline constexpr int kInvalidArgument = -101, kUnknownModifier = -104;

class PortraitEditor;

struct FaceInput {
  const ImageDesc* colour;
  const ImageDesc* aux16;  // may be null
  uint32_t faceCount;
  int32_t landmarkCount;      // 122 for each face
  const float* landmarks;     // x, y in the picture's pixels, face after face
  const float* poses;         // roll, yaw and pitch of each face, degrees
  const float* shelterFlags;  // for each landmark: 0 visible, 1 covered
  const float* faceFlags;     // for each face, above 0.5: move only jaw and mouth automatically; may be null
};

struct NamedLevel {
  const char* name;  // such as "nose_augment_shape"
  int64_t level;     // per cent, -100 to 100
};

struct FaceLevels {
  uint32_t count;
  const NamedLevel* entries;
};

const VersionInfo* getVersion();
int getModifierVersion(char version[10], const char* name);
int createPortraitEditor(void* memory, PortraitEditor** out, const char* model_folder);
int destroyPortraitEditor(PortraitEditor** editor);
// `mode`: 1 for preview frames, else a still picture. `render_version`: 0 or 1. The picture may be `faces->colour`.
int processPortrait(PortraitEditor* editor, ImageDesc* picture, const FaceInput* faces, const FaceLevels* levels,
                    int mode, int render_version);

}  // namespace portrait_ed
