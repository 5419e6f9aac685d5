#include <gtest/gtest.h>

#include <cmath>

#include "features/facecolor/context.h"
#include "kit/mask.h"
#include "tools/common/drawn_face.h"

namespace {

// An evenly grey picture with the landmarks of a face whose contour is 300 pixels wide.
struct Canvas {
  Canvas() : grey(nullptr, kKitNv21, 640, 640) {
    std::fill_n(grey->plane[0], int64_t{grey->pitch[0]} * 640, 170);
    std::fill_n(grey->plane[1], int64_t{grey->pitch[1]} * 320, 128);
    const float scale = 300 / (kCanonicalFace[36][0] - kCanonicalFace[0][0]);
    float box[4] = {1e9f, 1e9f, 0, 0};
    for (int i = 0; i < 122; ++i) {
      points[i][0] = 20 + kCanonicalFace[i][0] * scale;
      points[i][1] = 20 + kCanonicalFace[i][1] * scale;
      box[0] = std::min(box[0], points[i][0]), box[1] = std::min(box[1], points[i][1]);
      box[2] = std::max(box[2], points[i][0]), box[3] = std::max(box[3], points[i][1]);
    }
    box[1] -= (box[3] - box[1]) / 4;
    rect = {static_cast<int>(box[0]), static_cast<int>(box[1]), static_cast<int>(box[2]), static_cast<int>(box[3])};
  }
  // Points of the 95-point set.
  const float* P(int i) const { return points[i < 19 ? 2 * i : i + 18]; }
  void Darken(double x, double y, double levels) {
    uint8_t& pixel = grey->plane[0][static_cast<int>(y) * grey->pitch[0] + static_cast<int>(x)];
    pixel = static_cast<uint8_t>(std::lround(pixel - levels));
  }

  OwnedImage grey;
  float points[122][2];
  FaceRect rect;
};

facecolor::FaceScores Analyse(const Canvas& canvas) {
  FaceColorContext* context = nullptr;
  EXPECT_EQ(FaceColor_Init(nullptr, 0x100010, &context), 0);
  const ImageDesc desc = {BELVISTA_NV21,
                          640,
                          640,
                          0,
                          {canvas.grey->plane[0], canvas.grey->plane[1]},
                          {canvas.grey->pitch[0], canvas.grey->pitch[1]}};
  const FaceColorPoints points = {canvas.points, 122};
  const FaceColorFaces faces = {&canvas.rect, nullptr, &points, 1};
  EXPECT_EQ(FaceColor_SetFrame(context, &desc, &faces), 0);
  context->work_scale = 2;
  OwnedPlane skin(nullptr, 320, 320);
  BK_PlaneFill(skin.get(), 255);
  facecolor::FaceScores scores;
  EXPECT_EQ(facecolor::FaceColor_EstimateFace(context, 0, context->image, *skin, &scores), 0);
  FaceColor_Uninit(context);
  return scores;
}

TEST(SkinAnalysis, NothingIsFoundOnEvenSkin) {
  const facecolor::FaceScores scores = Analyse(Canvas());
  EXPECT_EQ(scores.skin, 100);
  EXPECT_EQ(scores.texture, 100);
  EXPECT_EQ(scores.lines, 100);
  EXPECT_EQ(scores.under_eyes, 100);
  for (const int64_t level : scores.region_levels) EXPECT_EQ(level, 0);
}

TEST(SkinAnalysis, SpotsCountOnTheCheek) {
  Canvas canvas;
  const double x0 = (canvas.P(4)[0] + canvas.P(48)[0]) / 2, y0 = (canvas.P(4)[1] + canvas.P(48)[1]) / 2;
  for (int i = 0; i < 12; ++i) {
    const int x = static_cast<int>(x0 + (i % 3 - 1) * 16), y = static_cast<int>(y0 + (i / 3 - 1.5) * 16);
    for (int dy = -2; dy <= 2; ++dy) {
      for (int dx = -2; dx <= 2; ++dx) {
        if (dx * dx + dy * dy <= 4) canvas.Darken(x + dx, y + dy, 12);
      }
    }
  }
  const facecolor::FaceScores scores = Analyse(canvas);
  EXPECT_NEAR(static_cast<double>(scores.skin), 87, 3);
  EXPECT_NEAR(static_cast<double>(scores.texture), 95, 3);
  EXPECT_GE(scores.lines, 90);
  EXPECT_EQ(scores.under_eyes, 100);
  const int64_t expected[5] = {0, 0, 4, 0, 0};
  for (int i = 0; i < 5; ++i) EXPECT_EQ(scores.region_levels[i], expected[i]) << i;
}

TEST(SkinAnalysis, LinesCountOnTheForehead) {
  Canvas canvas;
  float brows = 1e9f;
  for (int i = 19; i < 39; ++i) brows = std::min(brows, canvas.P(i)[1]);
  for (const int above : {13, 26, 39}) {
    for (double x = canvas.P(22)[0]; x <= canvas.P(31)[0]; ++x) {
      canvas.Darken(x, brows - static_cast<float>(above), 15);
      canvas.Darken(x, brows - static_cast<float>(above) + 1, 15);
    }
  }
  const facecolor::FaceScores scores = Analyse(canvas);
  EXPECT_EQ(scores.skin, 100);
  EXPECT_EQ(scores.texture, 100);
  EXPECT_NEAR(static_cast<double>(scores.lines), 81, 3);
  EXPECT_EQ(scores.under_eyes, 100);
}

TEST(SkinAnalysis, ShadowsCountUnderTheEyes) {
  Canvas canvas;
  for (const auto& [left, right] : {std::pair{39, 45}, {51, 57}}) {
    const float *a = canvas.P(left), *b = canvas.P(right);
    const double width = std::hypot(b[0] - a[0], b[1] - a[1]);
    const double x0 = (a[0] + b[0]) / 2, y0 = (a[1] + b[1]) / 2 + width / 2;
    for (double y = y0 - width; y < y0 + width; ++y) {
      for (double x = x0 - width; x < x0 + width; ++x) {
        const double u = (x - x0) / (0.6 * width), v = (y - y0) / (0.25 * width), r = u * u + v * v;
        if (r < 1) canvas.Darken(x, y, 50 * (1 - r));
      }
    }
  }
  const facecolor::FaceScores scores = Analyse(canvas);
  EXPECT_EQ(scores.skin, 100);
  EXPECT_EQ(scores.texture, 100);
  EXPECT_EQ(scores.lines, 100);
  EXPECT_NEAR(static_cast<double>(scores.under_eyes), 90, 3);
}

}  // namespace
