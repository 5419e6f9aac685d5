#include "api/param_store.h"

#include <algorithm>

#include "api/materials.h"
#include "engine/config.h"

namespace {

// How a level changes the state of its block.
enum class Switch : uint8_t {
  kNone,
  kOn,         // on from level 1, else as it is
  kOnNonZero,  // on for any level but 0
  kOnOff,      // on from level 1, else off
  kIsState,    // the field is the state itself, on from level 1, else off
  kTone,       // the three below look at all values of the block
  kAutoTone,
  kLipstick,
};

// What Import does beside setting the level.
enum Import : uint8_t {
  kLevel = 0,
  kIfOn = 1,       // only from a block that is on
  kState = 2,      // the state as well
  kStateOnly = 4,  // nothing but the state
  kNothing = 8,
};

struct FeatureRow {
  int32_t id;
  SettingsField level;
  Switch rule;
  uint8_t import;
  SettingsField colour = kNoField, material = kNoField, lower_material = kNoField;
};

#define F(path) SETTINGS_FIELD(path)

// By number.
constexpr FeatureRow kFeatures[] = {
    {FEATURE_SKIN_SMOOTHING, F(eSkinSoften.levels), Switch::kOn, kLevel},
    {FEATURE_SKIN_TONE_ROSINESS, F(eSkinTone.tone_e), Switch::kTone, kLevel},
    {FEATURE_EYE_ENLARGEMENT, F(eEyeEnlargment.levels), Switch::kOn, kIfOn},
    {FEATURE_FACE_SLENDER, F(eFaceSlender.levels), Switch::kOn, kIfOn},
    {FEATURE_FOUNDATION, F(eFoundation.levels), Switch::kOn, kLevel, F(eFoundation.colour)},
    {FEATURE_EYE_COLOUR, F(eEyeColor.levels), Switch::kOn, kState, F(eEyeColor.colour), F(eEyeColor.tmpl)},
    {FEATURE_BLUSH, F(eBlush.face_levels), Switch::kOn, kState, F(eBlush.colours), F(eBlush.tmpl)},
    {FEATURE_EYE_SHADOW, F(eEyeShadow.face_levels), Switch::kOn, kState, F(eEyeShadow.colours), F(eEyeShadow.tmpl)},
    {FEATURE_EYELINER, F(eEyeLiner.levels), Switch::kOn, kState, F(eEyeLiner.colour), F(eEyeLiner.upper_tmpl),
     F(eEyeLowerLiner.lower_tmpl)},
    {FEATURE_EYE_BRIGHTENING_2, F(eEyeBright.levels2), Switch::kOn, kLevel},
    {FEATURE_BLEMISH_REMOVAL, F(eDeblemish.state), Switch::kIsState, kStateOnly},
    {FEATURE_UNDER_EYE, F(eDepouch.levels), Switch::kOn, kLevel},
    {FEATURE_TEETH_WHITENING, F(eTeethWhite.levels), Switch::kOn, kLevel},
    {FEATURE_SHINE_REMOVAL, F(eRemoveShine.levels), Switch::kOn, kLevel},
    {FEATURE_SKIN_GLOSS, F(eSkinGloss.levels), Switch::kOn, kIfOn},
    {FEATURE_SMILE, F(eSmileDefine.levels), Switch::kOnNonZero, kLevel},
    {FEATURE_EYELASH, F(eEyeLash.levels), Switch::kOn, kState, F(eEyeLash.colour), F(eEyeLash.upper_tmpl),
     F(eEyeLowerLash.lower_tmpl)},
    {FEATURE_CATCH_LIGHT, F(eCatchLight.level), Switch::kOnOff, kState, kNoField, F(eCatchLight.tmpl)},
    {FEATURE_LIPSTICK, F(eLipstick.levels), Switch::kLipstick, kState, F(eLipstick.colour), F(eLipstick.tmpl)},
    {FEATURE_CHEEK_LIFT, F(eCheekLift.levels), Switch::kOn, kLevel},
    {FEATURE_LIPSTICK_VALUE, F(eLipstick.value), Switch::kLipstick, kState},
    {FEATURE_CONTACT_LENS, F(eContactLen.level), Switch::kOnOff, kState, F(eContactLen.colour), F(eContactLen.tmpl)},
    {FEATURE_LIP_BEAUTY, F(eLipBeauty.levels), Switch::kOn, kLevel},
    {FEATURE_AUTO_SKIN_TONE, F(eAutoSkinTone.levels), Switch::kAutoTone, kLevel},
    {FEATURE_AUTO_SKIN_TONE_B, F(eAutoSkinTone.auto_b), Switch::kAutoTone, kLevel},
    {FEATURE_AUTO_SKIN_TONE_A, F(eAutoSkinTone.auto_a), Switch::kAutoTone, kLevel},
    {FEATURE_AUTO_SKIN_TONE_C, F(eAutoSkinTone.auto_c), Switch::kAutoTone, kLevel},
    {FEATURE_SKIN_TONE_BRIGHTNESS, F(eSkinTone.tone_a), Switch::kTone, kLevel},
    {FEATURE_SKIN_TONE_SHADOW, F(eSkinTone.tone_b), Switch::kTone, kLevel},
    {FEATURE_SKIN_TONE_SPLIT, F(eSkinTone.tone_split), Switch::kNone, kLevel},
    {FEATURE_SKIN_TONE_FAIRNESS, F(eSkinTone.tone_strength), Switch::kTone, kLevel},
    {FEATURE_NOSE_AUGMENT, F(eNoseAugment.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_APPLE_ZONE, F(eAppleZonePlump.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_EYE_CORNER, F(eEyeCornerUpward.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_NOSE_LENGTH, F(eNoseLengthen.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_FOREHEAD, F(eForeheadLengthen.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_EYE_SHADOW_EXTRA, F(eEyeShadow.extra_level), Switch::kNone, kLevel, kNoField, F(eEyeShadow.extra_tmpl)},
    {FEATURE_EYE_BRIGHTENING_3, F(eEyeBright.levels3), Switch::kOn, kLevel},
    {FEATURE_EYEBROW_DYE, F(eEyebrowDye.levels), Switch::kOn, kState, F(eEyebrowDye.colours)},
    {FEATURE_PUPIL_LINE, F(ePupilLine.levels), Switch::kOn, kLevel},
    {FEATURE_EYE_BRIGHTENING, F(eEyeBright.levels), Switch::kOn, kLevel},
    {FEATURE_EYE_LIGHTING, F(eEyeLighting.levels), Switch::kOn, kLevel},
    {FEATURE_EYE_LIGHTING_MODE, F(eEyeLighting.mode), Switch::kNone, kLevel},
    {FEATURE_FACE_SHRINK, F(eFaceShrink.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_CHEEK_SLENDER, F(eCheekSlender.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_NOSE_SLENDER, F(eNoseSlender.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_CHIN_LENGTH, F(eChinLengthen.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_LIP_PLUMP, F(eLipPlump.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_MOUTH_LENGTH, F(eMouthLengthen.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_EYE_SPAN, F(eEyeSpanNarrow.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_EYE_ROTATE, F(eEyeRotate.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_CHIN_SLENDER, F(eChinSlender.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_CHIN_ADJUSTMENT, F(eChinAdjustment.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_LYING_SILKWORM, F(eLyingSilkworm.levels), Switch::kOn, kLevel},
    {FEATURE_NOSE_AUGMENT_2, F(eNoseAugment.levels2), Switch::kOn, kIfOn},
    {FEATURE_LIP_PLUMP_DIFFER, F(eLipPlumpDiffer.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_AUTO_RESHAPE, F(eAutoFaceReshape.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_EYEBROW, F(eEyeBrow.levels), Switch::kOnOff, kState},
    {FEATURE_EYEBROW_2, F(eEyeBrow.levels2), Switch::kOnOff, kState},
    {FEATURE_CHEEK_BONE, F(eCheekBoneSlender.levels), Switch::kOnNonZero, kIfOn},
    {FEATURE_SKIN_GLOSS_3, F(eSkinGloss.levels3), Switch::kOnNonZero, kNothing},
    {FEATURE_LIP_BEAUTY_2, F(eLipBeauty.levels2), Switch::kOn, kLevel},
    {FEATURE_DOUBLE_EYELID, F(eDoubleEyeLid.level), Switch::kOn, kState, kNoField, F(eDoubleEyeLid.tmpl)},
    {FEATURE_SKIN_GLOSS_4, F(eSkinGloss.levels4), Switch::kOn, kLevel},
    {FEATURE_WHOLE_PORTRAIT_LEVEL, F(eBelvista.level), Switch::kNone, kLevel},
    {FEATURE_WHOLE_PORTRAIT, F(eBelvista.state), Switch::kIsState, kStateOnly},
};

static_assert(std::is_sorted(std::begin(kFeatures), std::end(kFeatures),
                             [](const FeatureRow& left, const FeatureRow& right) { return left.id < right.id; }));

const FeatureRow* Find(int32_t id) {
  const auto row = std::lower_bound(std::begin(kFeatures), std::end(kFeatures), id,
                                    [](const FeatureRow& left, int32_t wanted) { return left.id < wanted; });
  return row != std::end(kFeatures) && row->id == id ? &*row : nullptr;
}

int64_t* ColourCount(FeatureSettings* settings, const FeatureRow& row) {
  return row.id == FEATURE_BLUSH ? &settings->eBlush.colour_count : &settings->eEyeShadow.colour_count;
}

// `level` is the caller's, before it was held to 100.
void ApplySwitch(FeatureSettings* s, const FeatureRow& row, int32_t level, int face) {
  int64_t& state = StateOf(s, row.level);
  const auto& tone = s->eSkinTone;
  const auto& automatic = s->eAutoSkinTone;
  switch (row.rule) {
    case Switch::kNone:
      break;
    case Switch::kOn:
      if (level < 1) break;
      state = kStateOn;
      if (row.id == FEATURE_EYELASH) s->eEyeLowerLash.state = kStateOn;
      break;
    case Switch::kOnNonZero:
      if (level != 0) state = kStateOn;
      break;
    case Switch::kOnOff:
    case Switch::kIsState:
      state = level >= 1 ? kStateOn : kStateOff;
      break;
    case Switch::kTone:
      state = tone.tone_a > 0 || tone.tone_b > 0 || tone.tone_strength > 0 || tone.tone_e > 0 ? kStateOn : kStateOff;
      break;
    case Switch::kAutoTone:
      if (automatic.levels[face] > 0 || automatic.auto_b > 0 || automatic.auto_c != 50 || automatic.auto_a > 0)
        state = kStateOn;
      break;
    case Switch::kLipstick:
      if (s->eLipstick.levels[face] > 0 || s->eLipstick.value > 0) state = kStateOn;
      break;
  }
}

}  // namespace

void Belvista_ParamStore::SetLevel(int32_t feature_id, int32_t level, uint32_t face_slot) {
  const int face = face_slot > 9 ? 0 : static_cast<int>(face_slot);
  const int32_t held = std::min(level, 100);
  if (feature_id >= 243 && feature_id <= 245) values_[feature_id - 243] = static_cast<uint32_t>(held);
  const FeatureRow* row = Find(feature_id);
  if (row == nullptr) return;
  FeatureSettings& s = settings_;
  if (row->rule != Switch::kIsState) SetValue(&s, row->level, face, held);
  switch (feature_id) {  // what a feature sets beside its level
    case FEATURE_BLEMISH_REMOVAL:
      s.eDeblemish.quick_mode = 0;
      break;
    case FEATURE_SHINE_REMOVAL:
      s.eRemoveShine.strength = kShineStrength;
      break;
    case FEATURE_SKIN_GLOSS:
      s.eSkinGloss.levels2[face] = held;
      s.eSkinGloss.texture0 = NoseGloss(0);
      s.eSkinGloss.texture1 = NoseGloss(1);
      break;
    case FEATURE_EYE_LIGHTING_MODE:
      s.eEyeLighting.mode = held == 1 ? 1 : 0;
      s.eEyeLighting.texture1 = EyeLightTexture(1, s.eEyeLighting.mode);
      s.eEyeLighting.texture2 = EyeLightTexture(2, s.eEyeLighting.mode);
      s.eEyeLighting.texture3 = EyeLightTexture(3, s.eEyeLighting.mode);
      break;
    default:
      break;
  }
  ApplySwitch(&s, *row, level, face);
}

int32_t Belvista_ParamStore::GetLevel(int32_t feature_id, uint32_t face) const {
  const FeatureRow* row = Find(feature_id);
  if (row == nullptr) return 0;
  const int64_t value = GetValue(settings_, row->level, face > 9 ? 0 : static_cast<int>(face));
  return row->rule == Switch::kIsState ? value == kStateOn : static_cast<int32_t>(value);
}

void Belvista_ParamStore::SetColors(int32_t feature_id, const FeatureColors* colours) {
  const FeatureRow* row = Find(feature_id);
  if (colours == nullptr || row == nullptr || row->colour == kNoField) return;
  if (row->colour.kind == FieldKind::kColours) {
    if (colours->count < 1) return;
    auto& stored = feature_id == FEATURE_BLUSH ? settings_.eBlush.colours : settings_.eEyeShadow.colours;
    const int32_t count = std::min(colours->count, 4);
    *ColourCount(&settings_, *row) = count;
    std::copy_n(colours->colour, count, stored);
  } else {
    for (int face = 0; face < 10; ++face) SetValue(&settings_, row->colour, face, colours->colour[0]);
  }
}

void Belvista_ParamStore::SetColor(int32_t feature_id, uint32_t colour) {
  FeatureColors colours = {{colour, colour, colour, colour}, 1};
  const FeatureRow* row = Find(feature_id);
  if (row != nullptr && row->colour.kind == FieldKind::kColours) {
    const int64_t count = *ColourCount(&settings_, *row);
    colours.count = count < 1 || count > 4 ? 1 : static_cast<int32_t>(count);
  }
  SetColors(feature_id, &colours);
}

int32_t Belvista_ParamStore::GetColors(int32_t feature_id, FeatureColors* colours) const {
  if (colours == nullptr) return 2;
  colours->count = 1;
  const FeatureRow* row = Find(feature_id);
  if (row == nullptr || row->colour == kNoField) return 0;
  if (row->colour.kind == FieldKind::kColours) {
    const auto& stored = feature_id == FEATURE_BLUSH ? settings_.eBlush.colours : settings_.eEyeShadow.colours;
    const int64_t count = *ColourCount(const_cast<FeatureSettings*>(&settings_), *row);
    colours->count = static_cast<int32_t>(std::clamp<int64_t>(count, 0, 4));
    std::copy_n(stored, colours->count, colours->colour);
  } else {
    colours->colour[0] = GetColor(feature_id);
  }
  return 0;
}

uint32_t Belvista_ParamStore::GetColor(int32_t feature_id) const {
  const FeatureRow* row = Find(feature_id);
  return row == nullptr || row->colour == kNoField ? 0 : static_cast<uint32_t>(GetValue(settings_, row->colour, 0));
}

void Belvista_ParamStore::SetData(int32_t feature_id, uint64_t value) {
  const FeatureRow* row = Find(feature_id);
  if (row != nullptr && row->material != kNoField)
    SetPointer(&settings_, row->material, reinterpret_cast<const void*>(value));
}

int32_t Belvista_ParamStore::LoadConfig(EngineContext* engine, FeatureSettings* out, const uint8_t* buffer,
                                        int32_t size) {
  FeatureSettings_Reset(out);
  if (buffer == nullptr || size < 1) return 2;
  return static_cast<int32_t>(Nimbrel_ParseConfig(engine, out, buffer, size));
}

void Belvista_ParamStore::ImportSupported(const FeatureSettings* source, std::span<const int32_t> ids, uint32_t flags) {
  if (source == nullptr) return;
  for (const int32_t id : ids) {
    const FeatureRow* row = Find(id);
    if (row == nullptr || row->import == kNothing) continue;
    const bool with_levels = (flags & 1) == 0;
    if (!with_levels && row->import == kLevel && row->material == kNoField) continue;  // its colour is part of a level
    const int64_t state = StateOf(*source, row->level);
    const bool levels = with_levels && row->import != kStateOnly && (row->import != kIfOn || state == kStateOn);
    for (int face = 0; levels && face < 10; ++face)
      SetLevel(id, static_cast<int32_t>(GetValue(*source, row->level, face)), static_cast<uint32_t>(face));
    if (with_levels && (row->import & (kState | kStateOnly)) != 0) StateOf(&settings_, row->level) = state;

    if (id == FEATURE_SHINE_REMOVAL) settings_.eRemoveShine.strength = source->eRemoveShine.strength;
    if (row->colour.kind == FieldKind::kColours) {
      const bool blush = id == FEATURE_BLUSH;
      FeatureColors colours = {};
      std::copy_n(blush ? source->eBlush.colours : source->eEyeShadow.colours, 4, colours.colour);
      const int64_t count = *ColourCount(const_cast<FeatureSettings*>(source), *row);
      colours.count = static_cast<int32_t>(std::clamp<int64_t>(count, 0, 4));
      SetColors(id, &colours);
    } else if (row->colour != kNoField) {
      SetColor(id, static_cast<uint32_t>(GetValue(*source, row->colour, 0)));
    }
    if (row->material != kNoField) SetPointer(&settings_, row->material, GetPointer(*source, row->material));
    if (row->lower_material != kNoField) {
      SetPointer(&settings_, row->lower_material, GetPointer(*source, row->lower_material));
      if (with_levels) StateOf(&settings_, row->lower_material) = StateOf(*source, row->lower_material);
    }
  }
}
