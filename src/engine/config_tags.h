// The entries that a configuration buffer may hold. Reader and writer share this table.
#pragma once

#include <cstdint>

#include "engine/settings.h"
#include "makeup/template.h"

enum class ConfigColours : uint8_t {
  kNone,
  kSingle,  // taken when the entry has exactly one
  kLayers,  // all, with their number
  kFaces,   // the first one, for every face
};

struct ConfigTag {
  uint32_t tag;
  SettingsField level;  // gives the block, too
  bool has_level = true;
  bool has_state = true;  // false: the entry only adds to a block that another entry switches
  int slot = 0;           // of the engine's templates; 0: the entry has none
  SettingsField material = {};
  ConfigColours colours = ConfigColours::kNone;
  SettingsField colour = {};
  int colour_plane = 0;  // of materials in formats 52 and 53, the plane that holds three bytes a pixel
};

inline constexpr uint32_t kLabelTag = 29;
inline constexpr uint32_t kNameMarker = 4;
inline constexpr uint32_t kLipstickTag = 21;       // the one material that is never encoded
inline constexpr uint32_t kLipstickValueTag = 22;  // its state word says whether the value counts

#define F(path) SETTINGS_FIELD(path)
inline constexpr ConfigTag kConfigTags[] = {
    {1, F(eDeblemish.state), false},
    {2, F(eDepouch.levels)},
    {3, F(eEyeBright.levels2)},
    {4, F(eTeethWhite.levels)},
    {5, F(eRemoveShine.levels)},
    {6, F(eSkinTone.tone_a)},
    {7, F(eFoundation.levels), true, true, 0, {}, ConfigColours::kSingle, F(eFoundation.colour)},
    {9, F(eSkinSoften.levels)},
    {12, F(eEyeColor.levels), true, true, 1, F(eEyeColor.tmpl), ConfigColours::kSingle, F(eEyeColor.colour)},
    {13, F(eContactLen.level), true, true, 2, F(eContactLen.tmpl), ConfigColours::kSingle, F(eContactLen.colour)},
    {14, F(eCatchLight.level), true, true, 3, F(eCatchLight.tmpl)},
    {15, F(eEyeLiner.levels), true, true, 5, F(eEyeLiner.upper_tmpl), ConfigColours::kSingle, F(eEyeLiner.colour), 1},
    {16, F(eEyeLowerLiner.state), false, true, 6, F(eEyeLowerLiner.lower_tmpl), ConfigColours::kNone, {}, 1},
    {17, F(eEyeLash.levels), true, true, 7, F(eEyeLash.upper_tmpl), ConfigColours::kSingle, F(eEyeLash.colour)},
    {18, F(eEyeLowerLash.state), false, true, 8, F(eEyeLowerLash.lower_tmpl)},
    {19, F(eEyeShadow.face_levels), true, true, 9, F(eEyeShadow.tmpl), ConfigColours::kLayers, F(eEyeShadow.colours)},
    {20, F(eBlush.face_levels), true, true, 12, F(eBlush.tmpl), ConfigColours::kLayers, F(eBlush.colours)},
    {21, F(eLipstick.levels), true, true, 13, F(eLipstick.tmpl), ConfigColours::kSingle, F(eLipstick.colour)},
    {22, F(eLipstick.value), true, false},
    {24, F(eNoseAugment.levels)},
    {25, F(eEyeEnlargment.levels)},
    {26, F(eSmileDefine.levels)},
    {27, F(eCheekSlender.levels)},
    {28, F(eFaceSlender.levels)},
    {31, F(eEyeShadow.extra_level), true, false, 10, F(eEyeShadow.extra_tmpl)},
    {41, F(eEyebrowDye.levels), true, true, 0, {}, ConfigColours::kFaces, F(eEyebrowDye.colours)},
    {43, F(eDoubleEyeLid.level), true, true, 4, F(eDoubleEyeLid.tmpl)},
    {46, F(eFaceShrink.levels)},
    {47, F(eEyeSpanNarrow.levels)},
    {48, F(eEyeRotate.levels)},
    {49, F(eNoseSlender.levels)},
    {50, F(eAppleZonePlump.levels)},
    {51, F(eLipPlump.levels)},
    {52, F(eChinLengthen.levels)},
    {53, F(eAutoFaceReshape.levels)},
    {54, F(eLipPlumpDiffer.levels)},
    {55, F(eEyeCornerUpward.levels)},
    {56, F(eChinSlender.levels)},
    {57, F(eMouthLengthen.levels)},
    {58, F(eLipBeauty.levels)},
    {59, F(eLipBeauty.levels2)},
    {61, F(eEyeBrow.levels)},
    {62, F(eEyeBrow.levels2)},
    {63, F(eNoseAugment.levels2)},
    {64, F(eSkinTone.tone_b)},
    {66, F(eSkinTone.tone_strength)},
    {67, F(eSkinTone.tone_split)},
    {68, F(eAutoSkinTone.levels)},
    {69, F(eAutoSkinTone.auto_b)},
    {70, F(eAutoSkinTone.auto_a)},
    {71, F(eEyeBright.levels3)},
    {72, F(eEyeBright.levels)},
    {73, F(ePupilLine.levels)},
};
#undef F

// Planes of a material by its format; 0 for codes that bring no pixels.
inline int MaterialPlanes(uint32_t format) {
  if (format >= kMaterialGrey && format <= kMaterialLastGrey) return static_cast<int>(format - kMaterialGrey) + 1;
  if (format >= kMaterialColour && format <= kMaterialLastColour) return static_cast<int>(format - kMaterialColour) + 1;
  return 0;
}
// The least bytes in a row of one plane.
inline int64_t MaterialRow(const ConfigTag& row, uint32_t format, int plane, int64_t width) {
  const bool colours = format == kMaterialColour || (format > kMaterialColour && plane == row.colour_plane);
  return colours ? width * 3 : width;
}
