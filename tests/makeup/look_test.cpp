// Every kind of makeup by itself, under what a camera and a day do to a face.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>

#include "data/embedded.h"
#include "features/eyes/eyes.h"
#include "makeup/irises.h"
#include "tests/makeup/stage.h"
#include "tools/common/drawn_face.h"
#include "tools/common/drawn_makeup.h"

namespace {

constexpr int64_t kLevel = 80;

struct Face {
  // What the picture shows of a drawn face's canvas begins at (x, y).
  Face(double x, double y, double scale, int width, int height) : picture(width, height) {
    constexpr uint32_t kDimSkin = 0x785040;  // lashes and creases don't show on bright faces
    picture.AddFace(-scale * x, -scale * y, scale, kDimSkin);
    for (size_t eye = 0; eye < 2; ++eye) {
      const auto& pupil = picture.points[0][120 + eye];
      irises[eye] = {static_cast<int32_t>(pupil[0]), static_cast<int32_t>(pupil[1]), std::lround(8 * scale)};
    }
  }
  MakeupStage On(uint32_t format = kKitNv21) const {
    return MakeupStage(picture.bgr, picture.width, picture.height, picture.points[0], format);
  }
  DrawnPicture picture;
  IrisCircle irises[2];
};

struct Feature {
  const char* name;
  double close, rough;  // how far apart it may be, and where pixels fall otherwise; 1: nothing in common
  Result (*draw)(MakeupContext* context, ImageDesc* image);
};
const Feature kFeatures[] = {
    // lips first
    {"lipstick", 0.1, 0.12,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       TRY(Lip_SetLipstickLevel(context, kLevel));
       TRY(Lip_SetLipstickColor(context, 0x3010B0));
       return Lip_ProcessLipstick(context, image);
     }},
    {"lip beauty", 0.05, 0.08,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       TRY(Lip_SetBeautyLevels(context, kLevel, kLevel));
       return Lip_ProcessLipBeauty(context, image);
     }},
    {"eye colour", 0.08, 0.25,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape shape(drawn_makeup::EyeColour());
       TRY(EyeColor_SetLevel(context, kLevel));
       TRY(EyeColor_SetColor(context, 0xA04020));
       TRY(EyeColor_SetTemplate(context, &shape.shape));
       return EyeColor_Process(context, image);
     }},
    {"lenses", 0.13, 0.2,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape shape(drawn_makeup::Lens());
       TRY(ContactLens_SetLevel(context, kLevel));
       TRY(ContactLens_SetTemplate(context, &shape.shape, 1));
       return ContactLens_Process(context, image);
     }},
    {"crease", 0.02, 0.2,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape shape(drawn_makeup::Crease());
       TRY(DoubleEyelid_SetLevel(context, kLevel));
       TRY(DoubleEyelid_SetTemplate(context, &shape.shape));
       return DoubleEyelid_Process(context, image);
     }},
    {"eye shadow", 0.02, 0.2,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape shape(drawn_makeup::EyeShadow());
       constexpr uint32_t kColours[] = {0x5C70A0, 0x323A5A, 0xC0D8F0};
       constexpr int64_t kNone[4] = {};
       TRY(EyeShadow_SetLevels2(context, kNone, 4));
       TRY(EyeShadow_SetLevel(context, kLevel));
       TRY(EyeShadow_SetLevel3(context, kLevel));
       TRY(EyeShadow_SetColors(context, kColours, 3));
       TRY(EyeShadow_SetTemplate(context, &shape.shape));
       return EyeShadow_Process(context, image);
     }},
    {"liner", 0.02, 0.45,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape upper(drawn_makeup::Liner()), lower(drawn_makeup::LowerLiner());
       TRY(EyeLiner_SetLevel(context, kLevel));
       TRY(EyeLiner_SetLowerEnabled(context, 1));
       TRY(EyeLiner_SetUpperTemplate(context, &upper.shape));
       TRY(EyeLiner_SetLowerTemplate(context, &lower.shape));
       return EyeLiner_Process(context, image);
     }},
    {"lashes", 0.02, 0.45,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape upper(drawn_makeup::Lashes()), lower(drawn_makeup::LowerLashes());
       TRY(EyeLash_SetLevel(context, kLevel));
       TRY(EyeLash_SetLowerEnabled(context, 1));
       TRY(EyeLash_SetUpperTemplate(context, &upper.shape));
       TRY(EyeLash_SetLowerTemplate(context, &lower.shape));
       return EyeLash_Process(context, image);
     }},
    {"blush", 0.02, 0.05,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape shape(drawn_makeup::Blush());
       constexpr uint32_t kColour = 0x7080E0;
       TRY(Blush_SetLevel(context, kLevel));
       TRY(Blush_SetColors(context, &kColour, 1));
       TRY(Blush_SetTemplate(context, &shape.shape));
       return Blush_Process(context, image);
     }},
    {"catch light", 0.3, 0.4,
     [](MakeupContext* context, ImageDesc* image) -> Result {
       static const Shape shape(drawn_makeup::CatchLight());
       TRY(CatchLight_SetLevel(context, kLevel));
       TRY(CatchLight_SetTemplate(context, &shape.shape));
       return CatchLight_Process(context, image);
     }},
};

// How much each pixel changes, in Y, U and V.
using Change = std::vector<std::array<int, 3>>;

void Wear(const Feature& feature, const Face& face, MakeupStage& stage) {
  const EmbeddedBytes pack = EmbeddedFile("templates/makeup_pack.bin");
  ASSERT_EQ(QIRIS_SetEyeInfo(stage.context, &face.irises[0], &face.irises[1]), kOk);
  ASSERT_EQ(MK_LoadMaterialPack(stage.context, pack.data, static_cast<int64_t>(pack.size)), kOk);
  ASSERT_EQ(feature.draw(stage.context, &stage.image), kOk);
}
Change ChangeOf(const MakeupStage& before, const MakeupStage& after) {
  Change change;
  for (int y = 0; y < after.image.height; ++y)
    for (int x = 0; x < after.image.width; ++x) {
      const uint32_t was = before.Yuv(x, y), is = after.Yuv(x, y);
      std::array<int, 3>& parts = change.emplace_back();
      for (int i = 0; i < 3; ++i)
        parts[static_cast<size_t>(i)] = static_cast<int>(is >> 8 * i & 255) - static_cast<int>(was >> 8 * i & 255);
    }
  return change;
}
Change ChangeBy(const Feature& feature, const Face& face, uint32_t format = kKitNv21) {
  const MakeupStage before = face.On(format);
  MakeupStage after = face.On(format);
  Wear(feature, face, after);
  return ChangeOf(before, after);
}
// 0: the same everywhere; 1: nothing in common. `use(i)` says which pixels count.
template <typename Use>
double Apart(const Change& a, const Change& b, Use use) {
  double apart = 0, all = 0;
  for (size_t i = 0; i < a.size(); ++i)
    for (size_t k = 0; use(i) && k < 3; ++k) {
      apart += std::abs(a[i][k] - b[i][k]);
      all += std::abs(a[i][k]) + std::abs(b[i][k]);
    }
  return apart / std::max(all, 1.0);
}
constexpr auto kAll = [](size_t) { return true; };

constexpr int kSide = 288;
Face Whole(double dx = 0, double dy = 0) { return {112 - dx, 120 - dy, 1, kSide, kSide}; }

}  // namespace

// On video a face keeps its context, and what was made for the frame before.
TEST(Makeup, FollowsTheFaceFromFrameToFrame) {
  Face first = Whole();  // with its head tilted
  for (size_t i = 69; i < 81; ++i) first.picture.points[0][i][1] += 12;
  first.irises[1].y += 12;
  Face lowered = first;  // both lids, over irises that stay
  for (const size_t lid : {60, 72}) lowered.picture.points[0][lid][1] += 10;
  for (const Face& next : {Whole(24, -16), lowered})
    for (const Feature& feature : kFeatures) {
      MakeupStage before = first.On(), after = next.On(), alone = next.On();
      Wear(feature, next, alone);
      Wear(feature, first, before);
      std::swap(before.context, after.context);
      ASSERT_EQ(MK_SetImage(after.context, &after.image), kOk);
      ASSERT_EQ(MK_SetFaceLandmarks(after.context, after.Landmarks(), 122), kOk);
      Wear(feature, next, after);
      EXPECT_EQ(Apart(ChangeOf(next.On(), alone), ChangeOf(next.On(), after), kAll), 0) << feature.name;
    }
}

TEST(Makeup, LooksAlikeInEveryFormat) {
  const Face face = Whole();
  for (const Feature& feature : kFeatures) {
    const Change expected = ChangeBy(feature, face);
    EXPECT_EQ(Apart(expected, ChangeBy(feature, face, kKitNv12), kAll), 0) << feature.name;
    EXPECT_LT(Apart(expected, ChangeBy(feature, face, kKitYuyv), kAll), feature.rough) << feature.name;
  }
}

TEST(Makeup, OfAnEyeStaysWhenTheOtherWinks) {
  const auto shut = [](std::initializer_list<size_t> lids) {
    Face face = Whole();
    for (const size_t lid : lids) face.picture.points[0][lid][1] += 13;
    return face;
  };
  const auto left = [](size_t i) { return i % kSide < kSide / 2; };
  const auto right = [](size_t i) { return i % kSide >= kSide / 2; };
  for (const Feature& feature : kFeatures) {
    const Change open = ChangeBy(feature, shut({})), closed = ChangeBy(feature, shut({60, 72}));
    const Change first = ChangeBy(feature, shut({60})), second = ChangeBy(feature, shut({72}));
    EXPECT_LT(Apart(first, closed, left), feature.close) << feature.name;
    EXPECT_LT(Apart(first, open, right), feature.close) << feature.name;
    EXPECT_LT(Apart(second, open, left), feature.close) << feature.name;
    EXPECT_LT(Apart(second, closed, right), feature.close) << feature.name;
  }
}

TEST(Makeup, LooksAlikeOnFacesOfEverySize) {
  constexpr int kTimes = 4, kWidth = 256, kHeight = 128;
  for (const Feature& feature : kFeatures) {
    const bool lips = &feature < kFeatures + 2;
    const double x = lips ? 192 : 136, y = lips ? 281 : 150;
    const Change large = ChangeBy(feature, Face(x, y, 2 * kTimes, kTimes * kWidth, kTimes * kHeight));
    Change means(size_t{kWidth} * kHeight);
    for (size_t i = 0; i < large.size(); ++i) {
      const size_t column = i % (kTimes * kWidth) / kTimes, row = i / (kTimes * kWidth) / kTimes;
      for (size_t k = 0; k < 3; ++k) means[row * kWidth + column][k] += large[i][k];
    }
    for (auto& change : means)
      for (int& part : change) part /= kTimes * kTimes;
    EXPECT_LT(Apart(ChangeBy(feature, Face(x, y, 2, kWidth, kHeight)), means, kAll), feature.rough) << feature.name;
  }
}

TEST(Makeup, StaysOnTheHalfThatTheFrameShows) {
  constexpr int kShown = 132;  // columns: one eye and some of the mouth
  constexpr int kTall = 384;   // rows: the whole eye lies farther down than the frame is wide
  constexpr double kTop = -20;
  for (const Feature& feature : kFeatures) {
    const Change whole = ChangeBy(feature, Face(112, kTop, 1, kSide, kTall));
    for (const int left : {0, kSide - kShown}) {
      Change shown;
      for (int i = 0; i < kShown * kTall; ++i)
        shown.push_back(whole[static_cast<size_t>(i / kShown * kSide + i % kShown + left)]);
      const Change half = ChangeBy(feature, Face(112 + left, kTop, 1, kShown, kTall));
      EXPECT_LT(Apart(shown, half, kAll), feature.close) << feature.name << ", " << left;
    }
  }
}

// But for catch lights, which stay on the side that light comes from.
TEST(Makeup, TurnsWithTheFace) {
  for (const Feature& feature : std::span(kFeatures).first(std::size(kFeatures) - 1)) {
    Face face = Whole();
    Change expected = ChangeBy(feature, face);
    for (int quarters = 1; quarters < 4; ++quarters) {
      const DrawnPicture from = face.picture;
      const Change last = expected;
      for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x) {
          face.picture.Set(kSide - 1 - y, x, from.At(x, y));
          expected[static_cast<size_t>(x * kSide + kSide - 1 - y)] = last[static_cast<size_t>(y * kSide + x)];
        }
      for (auto& p : face.picture.points[0]) p = {kSide - 1 - p[1], p[0]};
      for (auto& iris : face.irises) iris = {kSide - 1 - iris.y, iris.x, iris.radius};
      EXPECT_LT(Apart(expected, ChangeBy(feature, face), kAll), feature.rough) << feature.name << ", " << quarters;
    }
  }
}
