// The feature pass from the inside: a table of steps, and what they share.
#pragma once

#include "engine/context.h"

namespace engine {

// Steps of one section stand together in the table. The sections of faces run their steps face by face.
enum class Section : uint8_t {
  kPortrait,  // before all others
  kSkin,      // on the composite context, with faces or where none are expected
  kLips,      // on each face's makeup context
  kEyes,      // on the composite context again
  kMakeup,    // on each face's makeup context
  kShape,     // last, without word to the application
};

struct Pass {
  EngineContext& engine;
  const ImageDesc& source;
  ImageDesc& destination;
  bool video;
  EngineImage image;       // the destination, as the composite context takes it
  ImageDesc makeup_image;  // and as the makeup engine takes it
  int face = 0;            // in the sections of faces
  MakeupContext* makeup = nullptr;

  FeatureSettings& settings() const { return engine.settings; }
};

struct Step {
  const char* name;
  SettingsField state;  // eBelvista.level: the step looks for itself whether it has anything to do
  Section section;
  void (*run)(Pass& pass);
};
inline constexpr SettingsField kNoState = SETTINGS_FIELD(eBelvista.level);

// pass_composite.cpp
void BeginSkin(Pass& pass);
void RetouchPortrait(Pass& pass);
void RemoveBlemishes(Pass& pass);
void SetSkinTone(Pass& pass);
void SetAutoSkinTone(Pass& pass);
void SmoothSkin(Pass& pass);
void LightenEyeBags(Pass& pass);
void ShapeLowerLid(Pass& pass);
void BrightenEyes(Pass& pass);
void LightEyes(Pass& pass);
void DrawPupilLine(Pass& pass);
void WhitenTeeth(Pass& pass);
void RemoveShine(Pass& pass);
void ApplyFoundation(Pass& pass);
void DyeBrows(Pass& pass);
void ShapeBrows(Pass& pass);

// pass_makeup.cpp
void BeginLips(Pass& pass);
void BeginMakeup(Pass& pass);
void ApplyLipstick(Pass& pass);
void BeautifyLips(Pass& pass);
void ColourEyes(Pass& pass);
void PutInLenses(Pass& pass);
void SetCatchLight(Pass& pass);
void DrawDoubleEyelid(Pass& pass);
void ApplyEyeShadow(Pass& pass);
void DrawEyeLiner(Pass& pass);
void DrawEyeLashes(Pass& pass);
void ApplyBlush(Pass& pass);

// pass_shape.cpp
void ApplyGloss(Pass& pass);
void ReshapeFaces(Pass& pass);

// Skin tone on a video: a positive split makes skin livelier, a negative one fairer.
struct ToneSplit {
  uint32_t fairness, vibrance;
};
ToneSplit SplitTone(int64_t strength, int64_t split);
// The lower lid is drawn when it is on, but not with a look that has only an upper template.
bool DrawsLowerLid(int64_t state, const MakeupTemplate* upper, const MakeupTemplate* lower);

// For tests: runs after all other steps, with the picture; null takes it away.
void SetTestStep(void (*step)(ImageDesc& picture));

}  // namespace engine
