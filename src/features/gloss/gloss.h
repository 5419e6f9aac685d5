// Skin gloss: light on one face. Four slots, each with its levels and a material where the application has one:
//   0  shade along the nose's sides       1  light on the nose's tip
//   2  a glow where the skin itself is bright, or sheen in the shape of a material
//   3  fine texture, three grey planes
//
// Order: SkinGloss_Create; for each face SkinGloss_SetFace and SkinGloss_SetLevels for every slot, then
// SkinGloss_Process, which changes the image in place; SkinGloss_Destroy. Materials stay the caller's and are read by
// SkinGloss_Process.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "platform/memory.h"
#include "platform/result.h"

struct SkinGlossContext;

// A slot's picture with its 52 key points (x, y pairs), or none: then it lies as the other slots' materials do.
struct GlossTemplate {
  ImageDesc image;
  const int32_t* coordinates;
  uint32_t point_count;
};

struct SkinGlossFace {
  const float (*points)[2];
  int32_t count;  // 122
};

const VersionInfo* SkinGloss_GetVersion();
Result SkinGloss_Create(TMemHandle memory, SkinGlossContext** out);
void SkinGloss_Destroy(SkinGlossContext* context);
// Without a material the slot keeps the one it has.
Result SkinGloss_SetFace(SkinGlossContext* context, const SkinGlossFace* face, const GlossTemplate* material,
                         uint32_t slot);
// 0 to 100, one for each plane of the slot's material. Without a first one there is no texture.
Result SkinGloss_SetLevels(SkinGlossContext* context, const uint32_t levels[4], uint32_t slot);
// BELVISTA_NV21, BELVISTA_NV12 and BELVISTA_YUYV; kErrorUnsupportedFormat for others, kErrorInvalidArgument for a face
// outside the picture or a material with another number of points.
Result SkinGloss_Process(SkinGlossContext* context, const ImageDesc* image);
