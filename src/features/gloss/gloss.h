// Skin gloss: modelled light on one face, blended from up to four slots of material.
//
// Order: SkinGloss_Create; for each face SkinGloss_SetFace and SkinGloss_SetLevels for every slot, then
// SkinGloss_Process, which changes the image in place; SkinGloss_Destroy.
//
// Not there yet: every call answers kErrorNotThere.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "platform/memory.h"
#include "platform/result.h"

struct SkinGlossContext;

// A slot's picture with its key points (x, y pairs).
struct GlossTemplate {
  ImageDesc image;
  const int32_t* coordinates;
  uint32_t point_count;
};

struct SkinGlossFace {
  const float (*points)[2];
  int32_t count;  // 122
};

const VersionInfo* SkinGloss_GetVersion();  // null: the module is not there
Result SkinGloss_Create(TMemHandle memory, SkinGlossContext** out);
void SkinGloss_Destroy(SkinGlossContext* context);
Result SkinGloss_SetFace(SkinGlossContext* context, const SkinGlossFace* face, const GlossTemplate* material,
                         uint32_t slot);
Result SkinGloss_SetLevels(SkinGlossContext* context, const uint32_t levels[4], uint32_t slot);
Result SkinGloss_Process(SkinGlossContext* context, const ImageDesc* image);
