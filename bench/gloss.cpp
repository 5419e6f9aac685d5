// Skin gloss on a face 1,500 pixels wide in a picture of 12 megapixels, against OpenCV's conversion of the face's box
// to 4:2:0 and back on one thread.
#include "features/gloss/gloss.h"

#include <fstream>
#include <opencv2/imgproc.hpp>

#include "features/gloss/blend.h"
#include "features/gloss/highlights.h"
#include "measure.h"
#include "source_dir.h"
#include "tools/common/frames.h"
#include "tools/common/picture.h"

namespace {

// Times the glow blend and the whole gloss call on an enlarged portrait, each beside an OpenCV
// round trip over a box of fixed size. Photo builds the NV21 frame, its descriptor and the
// landmarks moved to the same scale. main then draws the skin map, shapes its highlights and
// builds the curve, in that order, before it hands loops to Measure. The loops name static objects
// and so need no captures; pool and context are released after the benchmarks have run.
constexpr int kWidth = 4000, kHeight = 3000, kEnlarged = 16;
constexpr int kLeft = 101, kTop = 20;  // where the enlarged part of the portrait begins

struct Photo {
  Photo() {
    Picture portrait;
    if (!ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/portrait.png", &portrait).empty()) std::abort();
    cv::Mat whole(portrait.height, portrait.width, CV_8UC3, portrait.bgr.data()), large;
    // 250 x 188 pixels become 4000 x 3008. 3000 / 16 rounds down to 187 rows, which would give
    // just 2992, so one more row is taken.
    cv::resize(whole(cv::Rect(kLeft, kTop, kWidth / kEnlarged, kHeight / kEnlarged + 1)), large, {}, kEnlarged,
               kEnlarged);
    frame = FrameOf({large.data, large.data + large.total() * 3}, kWidth, kHeight);
    std::ifstream file(BELVISTA_SOURCE_DIR "/data/portrait/portrait-154.csv");
    std::string line;
    std::getline(file, line);
    for (auto& point : points) {
      std::getline(file, line);
      if (std::sscanf(line.c_str(), "%*d,%f,%f", &point[0], &point[1]) != 2) std::abort();
      // Landmarks follow the crop and the enlargement: x 151 becomes (151 - 101) * 16 = 800.
      point[0] = (point[0] - kLeft) * kEnlarged;
      point[1] = (point[1] - kTop) * kEnlarged;
    }
    desc.format = BELVISTA_NV21;
    desc.width = kWidth;
    desc.height = kHeight;
    // desc borrows the planes of frame, so it is valid while this Photo lives.
    std::copy_n(frame->plane, 2, desc.plane);
    std::copy_n(frame->pitch, 2, desc.pitch);
  }
  OwnedImage frame;
  ImageDesc desc = {};
  float points[122][2];
};

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  static const Photo photo;
  // 1880 wide and 2404 high, both even as 4:2:0 needs, since a colour sample covers 2 x 2 pixels.
  static const cv::Mat box(2404, 1880, CV_8UC3, cv::Scalar(120, 150, 200));
  static cv::Mat i420, back;
  const auto peer = [] {
    cv::cvtColor(box, i420, cv::COLOR_BGR2YUV_I420);
    cv::cvtColor(i420, back, cv::COLOR_YUV2BGR_I420);
  };

  static BK_ThreadPool* pool = nullptr;
  if (BK_ThreadsInit(nullptr, &pool) != kOk) return 1;
  static const pixels::View picture = pixels::ViewOf(photo.desc);
  static const gloss::Canvas canvas = gloss::CanvasOf(picture, gloss::KeyPointsOf(photo.points), 4);
  static OwnedPlane map;
  static uint8_t curve[256];
  if (gloss::DrawSkin(nullptr, canvas, &map) != kOk ||
      gloss::SkinGloss_ShapeHighlights(nullptr, picture, canvas, map.get()) != kOk ||
      gloss::BuildLightCurve(nullptr, gloss::Light::kGlow, curve) != kOk)
    return 1;
  // Initialised from *map, so it has to come after DrawSkin has filled map.
  static const gloss::LightLayer layer = {gloss::Light::kGlow, {*map}, {20}};
  Measure("glow against conversion (at most 1.5)/ours",
          [] { static_cast<void>(gloss::SkinGloss_BlendLayers(nullptr, pool, picture, canvas, layer, curve)); });
  Measure("glow against conversion (at most 1.5)/peer", peer);

  static SkinGlossContext* context = nullptr;
  const SkinGlossFace face = {photo.points, 122};
  const uint32_t levels[4] = {20, 20, 20, 20};
  if (SkinGloss_Create(nullptr, &context) != kOk || SkinGloss_SetFace(context, &face, nullptr, 2) != kOk ||
      SkinGloss_SetLevels(context, levels, 2) != kOk)
    return 1;
  Measure("SkinGloss_Process against conversion (at most 4)/ours",
          [] { static_cast<void>(SkinGloss_Process(context, &photo.desc)); });
  Measure("SkinGloss_Process against conversion (at most 4)/peer", peer);
  Measure("its skin", [] {
    OwnedPlane skin;
    static_cast<void>(gloss::DrawSkin(nullptr, canvas, &skin));
  });
  Measure("its areas", [] {
    gloss::Patch areas[gloss::kAreas];
    static_cast<void>(gloss::DrawAreas(nullptr, canvas, areas));
  });
  Measure("its map with areas", [] {
    // The glow layer uses map, so the shaping here works on a copy; making that copy is part of
    // the time.
    OwnedPlane copy(nullptr, map->width, map->height);
    static_cast<void>(BK_PlaneCopy(map.get(), copy.get()));
    static_cast<void>(gloss::SkinGloss_ShapeHighlights(nullptr, picture, canvas, copy.get()));
  });

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  SkinGloss_Destroy(context);
  BK_ThreadsUninit(pool);
}
