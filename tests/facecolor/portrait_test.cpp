// The analysis on a real face, with flaws drawn on it: each lowers the score it belongs to.
#ifdef BELVISTA_PHOTOS

#include "tests/skinmask/portrait.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "features/facecolor/context.h"

namespace {

using Points = std::array<std::array<float, 2>, 122>;

struct Face {
  Picture picture;
  Points points;

  void Darken(double x, double y, double share) {
    uint8_t* pixel = picture.at(static_cast<int>(std::lround(x)), static_cast<int>(std::lround(y)));
    for (int c = 0; c < 3; ++c) pixel[c] = static_cast<uint8_t>(std::lround(pixel[c] * (1 - share)));
  }
};

Face LargePortrait() {
  const FacePhoto portrait = Portrait();
  Face face = {Enlarge(portrait.picture, 4), portrait.points};
  for (auto& p : face.points) p = {(p[0] + 0.5f) * 4 - 0.5f, (p[1] + 0.5f) * 4 - 0.5f};
  return face;
}

void DrawSpots(Face* face) {
  for (const auto& [a, b] : {std::pair{8, 66}, {28, 78}}) {
    const auto &p = face->points[a], &q = face->points[b];
    for (int i = 0; i < 12; ++i) {
      const double x = (p[0] + q[0]) / 2 + (i % 3 - 1) * 24, y = (p[1] + q[1]) / 2 + (i / 3 - 1.5) * 24;
      for (int dy = -4; dy <= 4; ++dy) {
        for (int dx = -4; dx <= 4; ++dx) {
          if (dx * dx + dy * dy <= 16) face->Darken(x + dx, y + dy, 0.12);
        }
      }
    }
  }
}

void DrawForeheadLines(Face* face) {
  float brows = 1e9f;
  for (int i = 37; i < 57; ++i) brows = std::min(brows, face->points[i][1]);
  for (const int above : {20, 42}) {
    for (double x = face->points[40][0]; x <= face->points[49][0]; ++x) {
      for (int i = -2; i < 2; ++i) face->Darken(x, brows - static_cast<float>(above + i), 0.2);
    }
  }
}

void DrawShadows(Face* face) {
  for (const auto& [left, right] : {std::pair{57, 63}, {69, 75}}) {
    const auto &a = face->points[left], &b = face->points[right];
    const double width = std::hypot(b[0] - a[0], b[1] - a[1]);
    const double x0 = (a[0] + b[0]) / 2, y0 = (a[1] + b[1]) / 2 + width / 2;
    for (double y = y0 - width; y < y0 + width; ++y) {
      for (double x = x0 - width; x < x0 + width; ++x) {
        const double u = (x - x0) / (0.6 * width), v = (y - y0) / (0.25 * width), r = u * u + v * v;
        if (r < 1) face->Darken(x, y, 0.35 * (1 - r));
      }
    }
  }
}

TEST(SkinAnalysis, FlawsDrawnOnAPortraitLowerTheirOwnScore) {
  const struct {
    const char* drawn;
    std::function<void(Face*)> draw;
    int64_t skin, texture, lines, under_eyes;
  } kCases[] = {
      {"nothing", [](Face*) {}, 88, 95, 79, 93},
      {"spots", DrawSpots, 61, 62, 74, 93},
      {"lines", DrawForeheadLines, 88, 94, 69, 93},
      {"shadows", DrawShadows, 88, 96, 78, 85},
  };
  for (const auto& c : kCases) {
    Face face = LargePortrait();
    c.draw(&face);
    float box[4] = {1e9f, 1e9f, 0, 0};
    for (int i = 0; i < 57; ++i) {
      const auto& [x, y] = face.points[i];
      box[0] = std::min(box[0], x), box[1] = std::min(box[1], y);
      box[2] = std::max(box[2], x), box[3] = std::max(box[3], y);
    }
    const FaceRect rect = {static_cast<int>(box[0]), static_cast<int>(box[1]), static_cast<int>(box[2]) + 1,
                           static_cast<int>(box[3]) + 1};
    const OwnedImage frame = FrameOf(face.picture.bgr, face.picture.width, face.picture.height);
    const ImageDesc desc = BK_ImageToExternalDesc(frame.get());
    const FaceColorPoints points = {reinterpret_cast<const float(*)[2]>(face.points.data()), 122};
    const FaceColorFaces faces = {&rect, nullptr, &points, 1};
    FaceColorContext* context = nullptr;
    ASSERT_EQ(FaceColor_Init(nullptr, 0x100010, &context), 0);
    int64_t skin = 0, levels[1][5], lines = 0, under_eyes = 0, texture = 0;
    const FaceColorResult out = {nullptr, nullptr, &skin, levels, &lines, &under_eyes, &texture};
    EXPECT_EQ(FaceColor_SetFrame(context, &desc, &faces), 0);
    EXPECT_EQ(FaceColor_Process(context, &desc, &out), 0);
    FaceColor_Uninit(context);
    EXPECT_NEAR(static_cast<double>(skin), static_cast<double>(c.skin), 3) << c.drawn;
    EXPECT_NEAR(static_cast<double>(texture), static_cast<double>(c.texture), 3) << c.drawn;
    EXPECT_NEAR(static_cast<double>(lines), static_cast<double>(c.lines), 3) << c.drawn;
    EXPECT_NEAR(static_cast<double>(under_eyes), static_cast<double>(c.under_eyes), 3) << c.drawn;
  }
}

}  // namespace

#endif
