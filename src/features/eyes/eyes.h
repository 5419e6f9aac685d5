// Eyes and brows. The first group works on the composite beauty context and treats every face with its own level; the
// second works on one face's makeup context. Levels run from 0 to 100, colours have red in their lowest byte.
//
// Order: a feature's setters, then its process, which changes the image in place. Pointers to levels, colours and
// templates stay the caller's and must live until then.
#pragma once

#include <cstdint>

#include "belvista/belvista.h"
#include "kit/image.h"
#include "makeup/regions.h"
#include "makeup/template.h"
#include "platform/result.h"

struct CorvaneContext;

// What the setters store; an entry for each face behind every pointer, null until set.
struct EyeBrightParams {
  const int64_t* whitening = nullptr;
  const int64_t* iris = nullptr;
  const int64_t* sharpening = nullptr;
};

struct PupilLineParams {
  const int64_t* levels = nullptr;
};

struct EyeLightParams {
  const int64_t* levels = nullptr;
  int64_t mode = 0;       // 0 or 1, which draw the same
  BK_Image texture = {};  // the first of the three, which alone is drawn

  float gain[10] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};  // of each face in the last frame of a video; -1: none yet
};

struct EyebrowParams {
  const int64_t* contrast = nullptr;
  const int64_t* saturation = nullptr;
};

struct BrowDyeParams {
  const uint32_t* colours = nullptr;  // red in bits 0 to 7
  const int64_t* levels = nullptr;
};

const VersionInfo* EyeBright_GetVersion();
const VersionInfo* EyeLight_GetVersion();
const VersionInfo* PupilLine_GetVersion();
const VersionInfo* BrowDye_GetVersion();
const VersionInfo* Eyebrow_GetVersion();
const VersionInfo* EyeLash_GetVersion();
const VersionInfo* EyeLiner_GetVersion();
const VersionInfo* EyeColor_GetVersion();
const VersionInfo* ContactLens_GetVersion();
const VersionInfo* CatchLight_GetVersion();

Result EyeBright_SetLevels(CorvaneContext* context, const int64_t* whitening, const int64_t* iris,
                           const int64_t* sharpening);
Result EyeBright_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);
Result EyeLight_SetLevels(CorvaneContext* context, const int64_t* levels);
Result EyeLight_SetMode(CorvaneContext* context, int64_t mode);  // 0 or 1
Result EyeLight_SetTextures(CorvaneContext* context, const EngineImage* first, const EngineImage* second,
                            const EngineImage* third);
Result EyeLight_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);
Result PupilLine_SetLevels(CorvaneContext* context, const int64_t* levels);
Result PupilLine_Process(CorvaneContext* context, const EngineImage* source, const EngineImage* destination);
Result Eyebrow_SetLevels(CorvaneContext* context, const int64_t* contrast, const int64_t* saturation);
Result Eyebrow_Process(CorvaneContext* context, const EngineImage* image);
Result BrowDye_SetParams(CorvaneContext* context, const uint32_t* colours, const int64_t* levels);
Result BrowDye_Process(CorvaneContext* context, const EngineImage* image);

Result EyeColor_SetLevel(MakeupContext* context, int64_t level);
Result EyeColor_SetColor(MakeupContext* context, uint32_t colour);
Result EyeColor_SetTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result EyeColor_Process(MakeupContext* context, ImageDesc* image);
Result ContactLens_SetLevel(MakeupContext* context, int64_t level);
Result ContactLens_SetColor(MakeupContext* context, uint32_t colour);
Result ContactLens_SetTemplate(MakeupContext* context, const MakeupTemplate* shape, int64_t actual_size);
Result ContactLens_Process(MakeupContext* context, ImageDesc* image);
Result CatchLight_SetLevel(MakeupContext* context, int64_t level);
Result CatchLight_SetTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result CatchLight_Process(MakeupContext* context, ImageDesc* image);
Result EyeLiner_SetLevel(MakeupContext* context, int64_t level);
Result EyeLiner_SetColor(MakeupContext* context, uint32_t colour);
Result EyeLiner_SetLowerEnabled(MakeupContext* context, int64_t enabled);
Result EyeLiner_SetUpperTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result EyeLiner_SetLowerTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result EyeLiner_Process(MakeupContext* context, ImageDesc* image);
Result EyeLash_SetLevel(MakeupContext* context, int64_t level);
Result EyeLash_SetColor(MakeupContext* context, uint32_t colour);
Result EyeLash_SetLowerEnabled(MakeupContext* context, int64_t enabled);
Result EyeLash_SetUpperTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result EyeLash_SetLowerTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result EyeLash_Process(MakeupContext* context, ImageDesc* image);
Result DoubleEyelid_SetLevel(MakeupContext* context, int64_t level);
Result DoubleEyelid_SetTemplate(MakeupContext* context, const MakeupTemplate* shape);
Result DoubleEyelid_Process(MakeupContext* context, ImageDesc* image);
