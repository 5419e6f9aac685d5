// Faces with irises for the eye and brow features, and what these change about them.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "features/eyes/eyes.h"
#include "makeup/makeup.h"
#include "tests/skin/faces.h"

inline constexpr double kIrisRadius = 8;  // of a drawn face at scale 1

class EyeScene {
 public:
  EyeScene(const DrawnPicture& picture, uint32_t format, double iris_radius, uint64_t mode = kStillMode)
      : points_(picture.points), scene_(format, picture.width, picture.height, FacesOf(picture), mode) {
    Draw(picture, &scene_);
    for (const auto& p : picture.points) {
      const auto radius = static_cast<int32_t>(std::lround(iris_radius));
      irises_.push_back({static_cast<int32_t>(p[120][0]), static_cast<int32_t>(p[120][1]),
                         static_cast<int32_t>(p[121][0]), static_cast<int32_t>(p[121][1]), radius, radius});
    }
    // Null until the makeup engine is there; then the masks are its own.
    static_cast<void>(MK_Create(nullptr, &makeup_));
    context()->makeup = makeup_;
    context()->eye_records = irises_.data();
    context()->dark_level = 0;
  }
  ~EyeScene() {
    if (makeup_ != nullptr) MK_Destroy(makeup_);
  }

  CorvaneContext* context() { return scene_.context(); }
  const EngineImage* image() { return scene_.image(); }
  Scene& scene() { return scene_; }

  std::vector<uint32_t> Pixels() {
    const std::vector<uint8_t> yuv = scene_.YuvCopy();
    std::vector<uint32_t> pixels(yuv.size() / 3);
    for (size_t i = 0; i < pixels.size(); ++i)
      pixels[i] = static_cast<uint32_t>(yuv[3 * i] << 16 | yuv[3 * i + 1] << 8 | yuv[3 * i + 2]);
    return pixels;
  }

 private:
  std::vector<DrawnPicture::Points> points_;
  Scene scene_;
  std::vector<CorvaneEyeRecord> irises_;
  MakeupContext* makeup_ = nullptr;
};

// How far a pixel lies outside of the landmarks' closed outline; 0 inside.
inline double DistanceTo(const DrawnPicture::Points& points, int first, int count, double x, double y) {
  bool inside = false;
  double nearest = 1e9;
  for (int i = 0, j = count - 1; i < count; j = i++) {
    const double ax = points[first + j][0], ay = points[first + j][1];
    const double dx = points[first + i][0] - ax, dy = points[first + i][1] - ay;
    if ((ay > y) != (ay + dy > y) && x < ax + dx * (y - ay) / dy) inside = !inside;
    const double along = std::clamp(((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy), 0.0, 1.0);
    nearest = std::min(nearest, std::hypot(x - ax - along * dx, y - ay - along * dy));
  }
  return inside ? 0 : nearest;
}

// One for every face; or the same for all, which a number stands for.
struct Levels {
  Levels(int64_t level) { std::fill_n(values, 10, level); }  // NOLINT(google-explicit-constructor)
  int64_t values[10];
};

inline Result Brighten(EyeScene* face, const Levels& whitening, const Levels& iris, const Levels& sharpening = 0) {
  EXPECT_EQ(EyeBright_SetLevels(face->context(), whitening.values, iris.values, sharpening.values), kOk);
  return EyeBright_Process(face->context(), face->image(), face->image());
}
inline Result LightEyes(EyeScene* face, int64_t level) {
  static std::vector<uint8_t> white(size_t{3} * 16 * 16, 255);
  EngineImage texture = {};
  texture.format = kKitBgr, texture.width = texture.height = 16;
  texture.buffer = white.data(), texture.pitch[0] = 3 * 16;
  const Levels levels(level);
  EXPECT_EQ(EyeLight_SetLevels(face->context(), levels.values), kOk);
  EXPECT_EQ(EyeLight_SetTextures(face->context(), &texture, &texture, &texture), kOk);
  return EyeLight_Process(face->context(), face->image(), face->image());
}
inline Result DrawPupilLine(EyeScene* face, const Levels& levels) {
  EXPECT_EQ(PupilLine_SetLevels(face->context(), levels.values), kOk);
  return PupilLine_Process(face->context(), face->image(), face->image());
}
inline Result EnhanceBrows(EyeScene* face, const Levels& contrast, const Levels& saturation = 0) {
  EXPECT_EQ(Eyebrow_SetLevels(face->context(), contrast.values, saturation.values), kOk);
  return Eyebrow_Process(face->context(), face->image());
}
inline Result DyeBrows(EyeScene* face, const Levels& levels) {
  uint32_t colours[10] = {0x1E2E4A};
  std::fill_n(colours + 1, 9, 0x80D0F0);
  EXPECT_EQ(BrowDye_SetParams(face->context(), colours, levels.values), kOk);
  return BrowDye_Process(face->context(), face->image());
}
