// Eyes of the shipped portrait, enlarged to a face 380 pixels wide.
#ifdef BELVISTA_PHOTOS

#include "tests/skinmask/portrait.h"

#include "features/eyes/eye_bright.h"
#include "tests/eyes/eye_scene.h"

namespace {

constexpr double kRadius = 15.4;  // of the irises

DrawnPicture::Points PointsOf(const FacePhoto& photo) {
  DrawnPicture::Points points;
  std::copy(photo.points.begin(), photo.points.end(), points.begin());
  return points;
}

struct EyeLumas {
  double white[2], iris;
};

EyeLumas MeansOf(EyeScene* face, const DrawnPicture::Points& points) {
  double sums[3] = {}, counts[3] = {};
  for (int eye = 0; eye < 2; ++eye) {
    const int px = static_cast<int>(points[120 + eye][0]), py = static_cast<int>(points[120 + eye][1]);
    for (int y = py - 40; y < py + 40; ++y)
      for (int x = px - 80; x < px + 80; ++x) {
        if (DistanceTo(points, 57 + 12 * eye, 12, x, y) > 0) continue;
        const double distance = std::hypot(x - px, y - py) / kRadius;
        const int part = distance < 0.9 ? 2 : distance > 1.15 ? eye : -1;
        if (part >= 0) sums[part] += face->scene().Luma(x, y), ++counts[part];
      }
  }
  return {{sums[0] / counts[0], sums[1] / counts[1]}, sums[2] / counts[2]};
}

}  // namespace

TEST(EyesOfThePortrait, AreFoundWithoutMasks) {
  const FacePhoto photo = Portrait().Enlarged(4);
  DrawnPicture picture(photo.picture.width, photo.picture.height);
  picture.bgr = Enlarge(Portrait().picture, 4).bgr;
  const DrawnPicture::Points points = PointsOf(photo);
  picture.points = {points};
  picture.rects = {photo.rect};
  for (const bool with_masks : {true, false}) {
    SCOPED_TRACE(with_masks);
    EyeScene face(picture, kKitNv21, kRadius);
    const EyeLumas before = MeansOf(&face, points);
    const std::vector<uint32_t> pixels = face.Pixels();
    const eyes::Iris irises[2] = {eyes::IrisOf(*face.context(), 0, 0), eyes::IrisOf(*face.context(), 0, 1)};
    const Result result = with_masks
                              ? Brighten(&face, 100, 0)
                              : EyeBright_ProcessFaceFallback(nullptr, face.scene().frame(), photo.rect.data(),
                                                              face.context()->face_landmarks[0].points, irises, 100);
    ASSERT_EQ(result, kOk);
    const EyeLumas after = MeansOf(&face, points);
    for (int eye = 0; eye < 2; ++eye) EXPECT_GT(after.white[eye], before.white[eye] + (with_masks ? 15 : 1)) << eye;
    const std::vector<uint32_t> changed = face.Pixels();
    double reach = 0;
    for (size_t i = 0; i < pixels.size(); ++i) {
      if (pixels[i] == changed[i]) continue;
      const double x = static_cast<double>(i % picture.width), y = static_cast<double>(i / picture.width);
      reach = std::max(reach, std::min(DistanceTo(points, 57, 12, x, y), DistanceTo(points, 69, 12, x, y)));
    }
    EXPECT_LE(reach, 4);
  }
}

#endif
