#include "api/param_store.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(ParamStore, LevelsAndStates) {
  struct Case {
    int32_t id, level;
    uint32_t face;
    int32_t stored;
    SettingsField block;
    int64_t state;
  };
#define STATE(block) SETTINGS_FIELD(block.state)
  constexpr Case kCases[] = {
      {201, 150, 0, 100, STATE(eSkinSoften), 1},  {201, -20, 0, -20, STATE(eSkinSoften), 2},
      {201, 30, 12, 30, STATE(eSkinSoften), 1},   {219, -5, 3, -5, STATE(eSmileDefine), 1},
      {204, -5, 3, -5, STATE(eEyeEnlargment), 2}, {214, 0, 5, 0, STATE(eDeblemish), 2},
      {214, 7, 5, 1, STATE(eDeblemish), 1},       {315, 1, 0, 1, STATE(eBelvista), 1},
      {314, 40, 0, 40, STATE(eBelvista), 0},      {254, 70, 0, 70, STATE(eSkinTone), 2},
      {253, 70, 0, 70, STATE(eSkinTone), 1},      {285, 2, 0, 0, STATE(eEyeLighting), 2},
      {285, 1, 0, 1, STATE(eEyeLighting), 2},     {300, 0, 1, 0, STATE(eEyeBrow), 2},
      {220, 9, 1, 9, STATE(eEyeLowerLash), 1},    {231, 0, 1, 0, STATE(eAutoSkinTone), 1},  // the tint isn't at 50
      {222, 5, 1, 5, STATE(eLipstick), 1},        {211, 5, 1, 5, STATE(eEyeShadow), 1},
      {243, 75, 0, 0, STATE(eSkinSoften), 2},     {202, 75, 0, 0, STATE(eSkinSoften), 2},
      {315, 0, 0, 0, STATE(eBelvista), 2},        {203, 80, 0, 80, STATE(eSkinTone), 1},
  };
#undef STATE
  for (const Case& c : kCases) {
    Belvista_ParamStore store;
    store.SetLevel(c.id, c.level, c.face);
    EXPECT_EQ(store.GetLevel(c.id, c.face), c.stored) << c.id << " " << c.level;
    EXPECT_EQ(StateOf(*store.Settings(), c.block), c.state) << c.id << " " << c.level;
    EXPECT_EQ(store.Settings()->eDeblemish.quick_mode, 0) << c.id;  // photos have time for the thorough search
  }
}

TEST(ParamStore, EveryFeatureReadsBack) {
  constexpr int32_t kNone[] = {202, 206, 209, 224, 226, 229, 230, 250, 252,
                               263, 264, 302, 303, 304, 305, 306, 307, 309};
  for (int32_t id = 190; id < 330; ++id) {
    Belvista_ParamStore store;
    store.SetLevel(id, 33, 2);
    const bool none = id < 201 || id > 315 || (id >= 235 && id <= 249) || (id >= 256 && id <= 261) ||
                      (id >= 266 && id <= 268) || (id >= 272 && id <= 278) || id == 285 ||
                      std::find(std::begin(kNone), std::end(kNone), id) != std::end(kNone);
    EXPECT_EQ(store.GetLevel(id, 2), none ? 0 : id == 214 || id == 315 ? 1 : 33) << id;
  }
}

TEST(ParamStore, TexturesComeWithTheirFeatures) {
  Belvista_ParamStore store;
  FeatureSettings& s = *store.Settings();
  EXPECT_EQ(s.eSkinGloss.texture0, nullptr);
  store.SetLevel(218, 10, 0);
  store.SetLevel(285, 0, 0);
  const ImageDesc* window = s.eEyeLighting.texture3;
  store.SetLevel(285, 1, 0);
  EXPECT_NE(s.eEyeLighting.texture3, window);
  for (const GlossTemplate* gloss : {s.eSkinGloss.texture0, s.eSkinGloss.texture1}) {
    ASSERT_NE(gloss->image.plane[0], nullptr);
    EXPECT_EQ(gloss->point_count, 52u);
    // Both fade out before the edge of the nose: a cut would show as a stripe.
    int64_t sum = 0;
    for (int y = 0; y < 448; ++y)
      for (int x = 0; x < 384; ++x) {
        const int value = gloss->image.plane[0][y * 384 + x];
        sum += value;
        if (x < 148 || x > 238 || y < 168 || y > 287) {
          ASSERT_EQ(value, 0);
        }
        if (x > 0) {
          ASSERT_LE(std::abs(value - gloss->image.plane[0][y * 384 + x - 1]), 20);
        }
      }
    EXPECT_GT(sum, 10000);
  }
}

TEST(ParamStore, Colours) {
  Belvista_ParamStore store;
  FeatureColors colours = {{1, 2, 3, 4}, 6};
  store.SetColors(210, &colours);
  EXPECT_EQ(store.GetColors(210, &colours), 0);
  EXPECT_EQ(colours.count, 4);
  colours.count = 3;
  store.SetColors(210, &colours);
  store.SetColor(210, 9);
  EXPECT_EQ(store.Settings()->eBlush.colours[2], 9u);
  EXPECT_EQ(store.Settings()->eBlush.colours[3], 4u);
  colours.count = 0;
  store.SetColors(210, &colours);
  EXPECT_EQ(store.Settings()->eBlush.colour_count, 3);
  for (const int32_t id : {207, 208, 212, 220, 222, 227, 281}) {
    store.SetColor(id, 0x123456);
    EXPECT_EQ(store.GetColor(id), 0x123456u) << id;
  }
  EXPECT_EQ(store.Settings()->eEyebrowDye.colours[9], 0x123456u);
  EXPECT_EQ(store.GetColor(201), 0u);
  EXPECT_EQ(store.GetColors(201, nullptr), 2);
}

TEST(ParamStore, ImportsWhatAConfigurationSwitchedOn) {
  Belvista_ParamStore source, store;
  FeatureSettings& from = *source.Settings();
  source.SetLevel(201, 40, 2);
  source.SetLevel(204, 30, 1);
  source.SetLevel(286, 30, 1);
  from.eFaceShrink.state = kStateOff;
  source.SetLevel(210, 20, 0);
  source.SetColor(210, 5);
  source.SetData(210, 0x1000);
  from.eBlush.state = kStateOff;
  constexpr int32_t kIds[] = {201, 204, 286, 210, 214, 202};
  store.ImportSupported(&from, kIds, 0);
  EXPECT_EQ(store.GetLevel(201, 2), 40);
  EXPECT_EQ(store.GetLevel(204, 1), 30);
  EXPECT_EQ(store.GetLevel(286, 1), 0);
  EXPECT_EQ(store.GetLevel(210, 0), 20);
  EXPECT_EQ(store.GetColor(210), 5u);
  EXPECT_NE(store.Settings()->eBlush.tmpl, nullptr);
  EXPECT_EQ(store.Settings()->eBlush.state, kStateOff);
  EXPECT_EQ(store.Settings()->eDeblemish.state, kStateUnset);

  Belvista_ParamStore looks;  // colours and templates alone
  looks.ImportSupported(&from, kIds, 1);
  EXPECT_EQ(looks.GetLevel(201, 2), 0);
  EXPECT_EQ(looks.GetLevel(210, 0), 0);
  EXPECT_EQ(looks.GetColor(210), 5u);
}

}  // namespace
