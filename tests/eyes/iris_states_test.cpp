// What is painted on irises follows from what shows of them, not from how large they are or where in the picture.
#include "tests/eyes/eye_scene.h"
#include "tests/makeup/stage.h"
#include "tools/common/drawn_makeup.h"

namespace {

using Colour = std::array<double, 3>;  // luma, blue, red

// In radiuses, from an iris's middle.
struct Spot {
  double x, y, size;
};
struct State {
  int iris;         // a row of kIrises
  Spot gaze;        // how far both look away
  Spot shine[2];    // reflections that are there
  double lower[2];  // how far the upper lids hang
  double shown[2];  // the part of a colour that irises behind them get
  Spot light[2];    // where a catch light lies then, and how much it adds
};
constexpr uint32_t kShine = 0xFCFCFC, kIrises[] = {0x604020, 0x100C08, 0x90B0D0};

enum Paint { kCatchLight, kColour, kLens, kGlow, kPaints };
constexpr Colour kPainted[][kPaints] = {{{}, {62, 128, 133}, {53, 108, 135}, {117, 112, 142}},
                                        {{}, {29, 139, 123}, {24, 118, 125}, {82, 126, 129}},
                                        {{}, {145, 152, 112}, {104, 130, 114}, {194, 143, 114}}};

class Face {
 public:
  Face(const State& state, double x, double y, double scale) : picture(641, 479) {
    picture.AddFace(x, y, scale);
    auto& points = picture.points[0];
    for (int eye = 0; eye < 2; ++eye)
      picture.Fill({points[120 + eye][0], points[120 + eye][1], 27 * scale, 14 * scale}, DrawnPicture::kSkin);
    const float middle = points[114][0];
    for (auto& point : points) point[1] += 0.12f * (point[0] - middle);  // the head leans
    const DrawnPicture::Points open = points;
    const auto r = static_cast<int32_t>(std::lround(kIrisRadius * scale));
    for (int eye = 0; eye < 2; ++eye) {
      for (int i = 2; i < 5; ++i)
        points[Lids(eye) + i][1] += static_cast<float>(state.lower[eye] * kIrisRadius * scale);
      auto& pupil = points[120 + eye];
      const int cx = static_cast<int>(pupil[0] + state.gaze.x * r), cy = static_cast<int>(pupil[1] + state.gaze.y * r);
      pupil = {static_cast<float>(cx), static_cast<float>(cy)};
      circles[eye] = {cx, cy, r};
      const Spot& shine = state.shine[eye];
      const double lashes = 0.2 * r + 1.5;
      for (int py = cy - 3 * r; py <= cy + 3 * r; ++py)
        for (int px = cx - 5 * r; px <= cx + 5 * r; ++px) {
          if (DistanceTo(open, Lids(eye), 12, px, py) > lashes) continue;
          const double lid = DistanceTo(points, Lids(eye), 12, px, py);
          uint32_t colour = std::hypot(px - cx, py - cy) <= r ? kIrises[state.iris] : 0xE0E0E0;
          const double to_shine = std::hypot(px - cx - shine.x * r, py - cy - shine.y * r) - shine.size * r;
          // With a soft edge where there is room for one.
          if (to_shine < (r < 10 ? 0 : -0.5))
            colour = kShine;
          else if (to_shine < 0.5 && r >= 10 && shine.size > 0)
            colour = (colour & 0xFCFCFC) / 4 * 3 + kShine / 4;
          if (lid > 0) colour = lid < lashes ? 0x302018 : DrawnPicture::kSkin;
          picture.Set(px, py, colour);
        }
    }
  }
  static int Lids(int eye) { return eye == 0 ? 57 : 69; }

  DrawnPicture picture;
  IrisCircle circles[2];
};

// Over what shows of an iris: the mean colour where no reflection was, and what shines there.
struct Look {
  template <typename Pixel>
  Look(const Face& face, int eye, double own_luma, Pixel pixel) {
    const auto& [cx, cy, r] = face.circles[eye];
    double count = 0;
    for (int y = cy - r; y <= cy + r; ++y)
      for (int x = cx - r; x <= cx + r; ++x) {
        if (std::hypot(x - cx, y - cy) > 0.9 * r) continue;
        if (DistanceTo(face.picture.points[0], Face::Lids(eye), 12, x, y) > 0) continue;
        const uint32_t yuv = pixel(x, y);
        const double more = std::max((yuv >> 16) - own_luma - 15, 0.0);
        light.size += more, light.x += more * (x - cx) / r, light.y += more * (y - cy) / r;
        if (face.picture.At(x, y) == kShine) continue;
        for (size_t c = 0; c < 3; ++c) mean[c] += yuv >> (16 - 8 * c) & 255;
        ++count;
      }
    for (double& part : mean) part /= std::max(count, 1.0);
    if (light.size > 0) light.x /= light.size, light.y /= light.size;
    light.size /= r * r;
  }
  Colour mean = {};
  Spot light = {};
};

Result PaintOn(MakeupStage& stage, Paint paint) {
  static const Shape light(drawn_makeup::CatchLight()), colour(drawn_makeup::EyeColour()), lens(drawn_makeup::Lens());
  if (paint == kCatchLight) {
    TRY(CatchLight_SetLevel(stage.context, 60));
    TRY(CatchLight_SetTemplate(stage.context, &light.shape));
    return CatchLight_Process(stage.context, &stage.image);
  }
  if (paint == kColour) {
    TRY(EyeColor_SetLevel(stage.context, 60));
    TRY(EyeColor_SetColor(stage.context, 0xA04020));
    TRY(EyeColor_SetTemplate(stage.context, &colour.shape));
    return EyeColor_Process(stage.context, &stage.image);
  }
  TRY(ContactLens_SetLevel(stage.context, 60));
  TRY(ContactLens_SetTemplate(stage.context, &lens.shape, 0));
  return ContactLens_Process(stage.context, &stage.image);
}

TEST(Irises, LookTheSameInEveryState) {
  constexpr Spot kNone = {}, kLeft = {-.4, -.3, .18}, kRight = {.3, -.3, .18}, kLow = {.3, .1, .18};
  constexpr Spot kUsual = {-.28, -.02, 14}, kLitLeft = {-.34, -.34, 14}, kLitRight = {.16, -.28, 14};
  constexpr Spot kLitLow = {.18, .04, 14};
  const State states[] = {
      {0, {}, {}, {}, {1, 1}, {kUsual, kUsual}},
      {0, {}, {kLeft, kNone}, {}, {1, 1}, {kLitLeft, kLitLeft}},
      {0, {}, {kNone, kRight}, {}, {1, 1}, {kLitRight, kLitRight}},
      {0, {}, {kLow, kLow}, {.5, .5}, {1, 1}, {kLitLow, kLitLow}},
      {0, {}, {kLow, kLow}, {.8, 0}, {.47, 1}, {{.18, .04, 9.8}, kLitLow}},
      {0, {}, {kRight, kLeft}, {0, 1.5}, {1, 0}, {{.15, -.26, 11}, {}}},
      {0, {-1.2, 0, 0}, {kNone, kRight}, {}, {1, 1}, {kLitRight, kLitRight}},
      {0, {1.7, .2, 0}, {kLeft, kNone}, {}, {1, 1}, {kLitLeft, kLitLeft}},
      {0, {0, -.7, 0}, {kLow, kLow}, {}, {1, 1}, {kLitLow, kLitLow}},
      {0, {0, .9, 0}, {kNone, kLow}, {}, {1, 1}, {kLitLow, kLitLow}},
      {1, {}, {kRight, kRight}, {}, {1, 1}, {{.16, -.28, 19.4}, {.16, -.28, 19.4}}},
      {2, {}, {kRight, kRight}, {}, {1, 1}, {{.18, -.28, 9}, {.18, -.28, 9}}},
  };
  for (const State& state : states)
    for (const auto& [x, y, scale] : {Spot{-101, -47, 1.5}, {-250, -120, 2.5}, {31, 20, 0.8}}) {
      const Face face(state, x, y, scale);
      const DrawnPicture& picture = face.picture;
      const auto on_stage = [&] {
        return MakeupStage(picture.bgr, picture.width, picture.height, picture.points[0], kKitYuv);
      };
      const MakeupStage before = on_stage();
      EyeScene scene(picture, kKitYuv, face.circles[0].radius);
      for (const Paint paint : {kCatchLight, kColour, kLens, kGlow}) {
        SCOPED_TRACE(testing::Message() << "state " << &state - states << ", scale " << scale << ", paint " << paint);
        MakeupStage stage = on_stage();
        ASSERT_EQ(QIRIS_SetEyeInfo(stage.context, &face.circles[0], &face.circles[1]), kOk);
        ASSERT_EQ(paint == kGlow ? LightEyes(&scene, 60) : PaintOn(stage, paint), kOk);
        const auto pixel = [&](int px, int py) {
          return paint == kGlow ? scene.scene().Pixel(px, py) : stage.Yuv(px, py);
        };
        uint32_t own;
        BK_RgbToYuv(kIrises[state.iris], &own);
        for (int eye = 0; eye < 2; ++eye) {
          const auto& [cx, cy, r] = face.circles[eye];
          int beside = 0;
          for (int py = cy - 2 * r; py <= cy + 2 * r; ++py)
            for (int px = cx - 2 * r; px <= cx + 2 * r; ++px)
              beside += std::hypot(px - cx, py - cy) > r + 0.5 && pixel(px, py) != before.Yuv(px, py);
          EXPECT_EQ(beside, 0) << eye;
          const Look look(face, eye, own >> 16, pixel);
          if (paint == kCatchLight) {
            const Spot& light = state.light[eye];
            EXPECT_NEAR(look.light.x, light.x, 0.05 + 0.8 / r) << eye;
            EXPECT_NEAR(look.light.y, light.y, 0.05 + 0.8 / r) << eye;
            EXPECT_NEAR(look.light.size, light.size, 0.28 * light.size) << eye;
            continue;
          }
          // A glow has soft edges, of which small irises have more.
          const double shown = state.shown[eye] * (paint == kGlow && r < 10 ? 0.5 : 1);
          for (size_t c = 0; c < 3; ++c) {
            const double from = own >> (16 - 8 * c) & 255;
            EXPECT_NEAR(look.mean[c], from + shown * (kPainted[state.iris][paint][c] - from), c == 0 ? 11 : 4)
                << eye << ", " << c;
          }
        }
      }
    }
}

// In the light's own colour.
TEST(Irises, GlowOnTheFacesThatAskForIt) {
  DrawnPicture picture(641, 402);
  picture.AddFace(-60, -40, 0.8);
  picture.AddFace(240, -30, 0.8);
  EyeScene scene(picture, kKitYuv, 0.8 * kIrisRadius);
  const auto red_and_blue = [&](size_t face) {
    const auto& pupil = picture.points[face][120];
    uint32_t rgb;
    BK_YuvToRgb(scene.scene().Pixel(static_cast<int>(pupil[0]), static_cast<int>(pupil[1])), &rgb);
    return std::pair{static_cast<int>(rgb >> 16), static_cast<int>(rgb & 255)};
  };
  const auto none = red_and_blue(0), before = red_and_blue(1);
  std::vector<uint8_t> warm;
  for (int i = 0; i < 16 * 16; ++i) warm.insert(warm.end(), {60, 140, 220});  // blue first
  EngineImage texture = {};
  texture.format = kKitBgr, texture.width = texture.height = 16;
  texture.buffer = warm.data(), texture.pitch[0] = 3 * 16;
  const int64_t levels[10] = {0, 60};
  ASSERT_EQ(EyeLight_SetLevels(scene.context(), levels), kOk);
  ASSERT_EQ(EyeLight_SetTextures(scene.context(), &texture, &texture, &texture), kOk);
  ASSERT_EQ(EyeLight_Process(scene.context(), scene.image(), scene.image()), kOk);
  EXPECT_EQ(red_and_blue(0), none);
  const auto [red, blue] = red_and_blue(1);
  EXPECT_GT(red - before.first, 20);
  EXPECT_LT(2 * (blue - before.second), red - before.first);
}

// Single pixels of a fine pattern would come and go as a small face moves.
TEST(Irises, FineLensesLieEvenlyOnSmallIrises) {
  Material fine = {51, 128, 128, {std::vector<uint8_t>(size_t{3} * 128 * 128)}, {}};
  for (size_t i = 0; i < fine.planes[0].size(); ++i) fine.planes[0][i] = i / 3 % 128 % 3 == 0 ? 255 : 0;
  const Shape lens(fine);
  const Face face({}, -101, -47, 1.5);
  MakeupStage stage(face.picture.bgr, face.picture.width, face.picture.height, face.picture.points[0]);
  ASSERT_EQ(QIRIS_SetEyeInfo(stage.context, &face.circles[0], &face.circles[1]), kOk);
  ASSERT_EQ(ContactLens_SetLevel(stage.context, 100), kOk);
  ASSERT_EQ(ContactLens_SetTemplate(stage.context, &lens.shape, 1), kOk);
  ASSERT_EQ(ContactLens_Process(stage.context, &stage.image), kOk);
  for (const auto& [x, y, r] : face.circles)
    for (int i = -r / 2; i <= r / 2; ++i)
      EXPECT_NEAR(stage.Yuv(x + i, y + i / 2) >> 16, stage.Yuv(x, y) >> 16, 80) << i;
}

}  // namespace
