// How far each way to reshape moves a face, and where to, seen on the picture alone.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <tuple>
#include <vector>

#include "engine/context.h"
#include "tools/common/drawn_face.h"

namespace {

constexpr int kWidth = 922, kHeight = 512, kPitch = 960, kFaces = 6;
constexpr double kCanvas = 512, kMiddle = 256, kFaceWidth = 251.4;  // of kCanonicalFace

struct Head {
  int x, y, size;  // of its canvas in the picture
  bool lies;       // its chin points to the right
  int level;

  std::pair<double, double> Place(double px, double py) const {
    const double scale = size / kCanvas;
    return lies ? std::pair(x + py * scale, y + size - px * scale) : std::pair(x + px * scale, y + py * scale);
  }
};
constexpr Head kHeads[kFaces] = {{717, 0, 205, false, 0},      {0, 0, 512, false, 100},     {512, 0, 205, true, 100},
                                 {512, 205, 205, false, -100}, {717, 205, 205, true, -100}, {512, 410, 102, false, 0}};

enum Axis { kOut, kDown };
struct Way {
  SettingsField level;
  double x, y;  // on the canvas; the other half of the face moves alike
  Axis axis;
  double there, back;   // at 100 and at -100, in per cent of the face's width
  double on_video = 1;  // times as far
};
#define F(block) SETTINGS_FIELD(block.levels)
constexpr Way kWays[] = {
    {F(eNoseAugment), 239, 211, kOut, -0.7, 0.75},       {F(eEyeEnlargment), 200, 173, kDown, -0.45, 0.75},
    {F(eSmileDefine), 212, 306, kDown, -1.6, 2.1},       {F(eSmileDefine), 212, 306, kOut, 2, -2.1},
    {F(eCheekLift), 185, 270, kDown, -2.95, 3.15},       {F(eFaceSlender), 158, 309, kOut, -1.75, 2.15},
    {F(eFaceShrink), 256, 387, kDown, -2.45, 3.25},      {F(eCheekSlender), 158, 309, kOut, -1.85, 2.2},
    {F(eNoseSlender), 226, 252, kOut, -0.85, 1.05, 2},   {F(eChinLengthen), 256, 387, kDown, 3, -2.6},
    {F(eLipPlump), 256, 332, kDown, 1.45, -0.55},        {F(eMouthLengthen), 212, 306, kOut, 1.6, -1.5},
    {F(eCheekBoneSlender), 134, 226, kOut, -0.85, 0.75}, {F(eEyeSpanNarrow), 200, 183, kOut, -1.1, 1.15},
    {F(eEyeRotate), 178, 183, kDown, -0.7, 0.9},         {F(eChinSlender), 256, 387, kDown, 1.2, -0.65},
    {F(eForeheadLengthen), 256, 20, kDown, -3.45, 3.2},  {F(eAppleZonePlump), 170, 240, kOut, 0.95, -0.85},
    {F(eNoseLengthen), 256, 272, kDown, 1.8, -1.2},      {F(eChinAdjustment), 256, 387, kDown, 2.5, -1.7},
    {F(eEyeCornerUpward), 178, 183, kDown, -0.4, 0.55},  {F(eLipPlumpDiffer), 256, 332, kDown, 0.65, -0.4},
    {F(eAutoFaceReshape), 256, 387, kDown, -1.65, 0},
};
#undef F

// Along the way's axis, rising through grey at its point on either half of the face.
constexpr double kWave = 8 * M_PI / kFaceWidth;
void DrawWaves(const Head& head, const Way& way, uint8_t* pixels) {
  std::vector<uint8_t> wave;
  for (int i = 0; i < head.size; ++i) {
    const double at = i * kCanvas / head.size;
    const double from = way.axis == kDown ? at - way.y : std::abs(at - kMiddle) - std::abs(way.x - kMiddle);
    wave.push_back(static_cast<uint8_t>(128.5 + 100 * std::sin(kWave * from)));
  }
  for (int y = 0; y < head.size; ++y)
    for (int x = 0; x < head.size; ++x)
      pixels[(head.y + y) * kPitch + head.x + x] = wave[head.lies == (way.axis == kDown) ? x : y];
}

struct DestroyEngine {
  void operator()(EngineContext* engine) const { Nimbrel_Destroy(engine); }
};

TEST(Reshape, MovesFacesByTheirLevelsWhateverTheirSize) {
  std::vector<uint8_t> before(kPitch * kHeight * 3 / 2, 128), after = before;
  const auto over = [](std::vector<uint8_t>& pixels) -> ImageDesc {
    return {BELVISTA_NV21, kWidth, kHeight, 0, {pixels.data(), &pixels[kPitch * kHeight]}, {kPitch, kPitch}};
  };
  const ImageDesc picture = over(before);
  ImageDesc drawn = over(after);
  EngineFaceList faces = {};
  faces.count = kFaces;
  float points[kFaces][122][2];
  LandmarkSet sets[kFaces];
  for (int i = 0; i < kFaces; ++i) {
    for (int k = 0; k < 122; ++k)
      std::tie(points[i][k][0], points[i][k][1]) = kHeads[i].Place(kCanonicalFace[k][0], kCanonicalFace[k][1]);
    sets[i] = {points[i], 122, nullptr};
    faces.pitch[i] = -8;  // the tracker sees faces too low
  }
  // The first one looks aside behind a hand, and so far down that it stays as it is. The others don't care.
  const std::vector<int64_t> hidden(122, 1);
  sets[0].hidden = hidden.data();
  faces.yaw[0] = 30;
  faces.pitch[0] = 40;
  for (const bool video : {false, true}) {
    const uint32_t flags = kFrameNoMasks | (video ? kFrameVideo | kFrameReshape : 0);
    EngineContext* made = nullptr;
    ASSERT_EQ(Nimbrel_Create(nullptr, &made, nullptr, 0), 0);
    const std::unique_ptr<EngineContext, DestroyEngine> engine(made);
    ASSERT_EQ(Nimbrel_PrepareFrame(made, &picture, &faces, sets, nullptr, nullptr, nullptr, flags), 0);
    for (const Way& way : kWays) {
      FeatureSettings settings;
      FeatureSettings_Reset(&settings);
      StateOf(&settings, way.level) = kStateOn;
      for (int i = 0; i < kFaces; ++i) {
        SetValue(&settings, way.level, i, i == 0 ? 100 : kHeads[i].level);
        DrawWaves(kHeads[i], way, before.data());
      }
      ASSERT_EQ(Nimbrel_ApplyFeatures(made, &picture, &settings, &drawn, nullptr, nullptr), 0);
      for (int i = 0; i < kFaces; ++i)
        for (const double x : {way.x, 2 * kMiddle - way.x}) {
          const auto [px, py] = kHeads[i].Place(x, way.y);
          const int64_t at = std::lround(py) * kPitch + std::lround(px);
          const auto phase = [at](const std::vector<uint8_t>& p) { return std::asin((p[at] - 128) / 100.0); };
          const double moved = 100 * (phase(before) - phase(after)) / kWave / kFaceWidth;
          const int level = kHeads[i].level;
          const double expected = (level > 0 ? way.there : level < 0 ? way.back : 0) * (video ? way.on_video : 1);
          EXPECT_NEAR(moved, expected, level == 0 ? 0.25 : 0.35) << BlockOf(way.level).name << " " << i << " " << video;
        }
    }
  }
}

}  // namespace
