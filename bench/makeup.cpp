// Lips, blush, eye shadow, lid lines and the iris search against OpenCV over the same pixels, one thread, on the
// portrait enlarged to a camera still.
#include "features/makeup/makeup.h"

#include <benchmark/benchmark.h>

#include <fstream>
#include <opencv2/imgproc.hpp>
#include <opencv2/ximgproc.hpp>
#include <utility>

#include "irisdetect/irisdetect.h"
#include "kit/layout.h"
#include "makeup/blend.h"
#include "makeup/context.h"
#include "makeup/regions.h"
#include "makeup/templates.h"
#include "measure.h"
#include "source_dir.h"
#include "tools/common/drawn_makeup.h"
#include "tools/common/frames.h"
#include "tools/common/makeup.h"
#include "tools/common/picture.h"

namespace {

// Times lip beauty, lipstick colour, eye shadow and lid maps, a blush mask and the iris search,
// each beside OpenCV work. Portrait holds the enlarged picture, its landmarks and a context fed
// with both; Drawn wraps a drawn template for our calls and for OpenCV. Maps and the blush mask
// are built once during setup, so that the peer can take over the same positions or place.
// MeasureTemplates and MeasureLidMap alter context fields to leave one eye to work on, so a
// Portrait they use should not serve loops that need both eyes.
constexpr int kScale = 8;

struct Portrait {
  Portrait() {
    Picture picture;
    std::ifstream file(BELVISTA_SOURCE_DIR "/data/portrait/portrait-154.csv");
    std::string line;
    std::getline(file, line);
    for (auto& point : points) {
      std::getline(file, line);
      std::sscanf(line.c_str(), "%*d,%f,%f", &point[0], &point[1]);
      // Pixel centres lie at whole numbers, so the scaling goes through a half-pixel shift: 10
      // becomes 8 * 10.5 - 0.5 = 83.5, the middle of the enlarged pixels 80 to 87.
      for (float& at : point) at = kScale * (at + 0.5f) - 0.5f;
    }
    if (!ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/portrait.png", &picture).empty()) std::abort();
    picture = Enlarge(picture, kScale);
    frame = FrameOf(picture.bgr, picture.width, picture.height);
    image = MakeupPictureOf(*frame);
    if (MK_Create(nullptr, &context) != kOk || MK_SetImage(context, &image) != kOk) std::abort();
    Forget();
  }
  // Runs before the members are destroyed, so frame and image still exist while the context goes
  // away. A copied Portrait would destroy the same context twice.
  ~Portrait() { MK_Destroy(context); }

  // Every frame brings new landmarks, and with them a new lip mask.
  void Forget() { static_cast<void>(MK_SetFaceLandmarks(context, points, 122)); }

  float points[122][2];
  OwnedImage frame;
  ImageDesc image = {};
  MakeupContext* context = nullptr;
};

// A drawn template's first plane and points.
struct Drawn {
  // shape, plane and pixels point into material, which is declared first and therefore filled
  // first; a copied Drawn would still point at the first one's data. points is a flat list of x
  // and y: 6 numbers make 3 points.
  explicit Drawn(ConfigWriter::Material drawn) : material(std::move(drawn)) {
    shape.image.width = material.width, shape.image.height = material.height;
    shape.points = reinterpret_cast<const int32_t(*)[2]>(material.points.data());
    shape.point_count = static_cast<int64_t>(material.points.size()) / 2;
    plane = {material.planes[0].data(), material.width, {0, 0, material.width, material.height}};
    pixels = cv::Mat(material.height, material.width, CV_8U, plane.data);
  }
  ConfigWriter::Material material;
  MkTemplate shape = {};
  MkMask plane;
  cv::Mat pixels;
};

// As cv::remap takes them.
void PositionsOf(const MkCoordMap& map, cv::Mat* positions) {
  positions->create(kit::Height(map.rect), kit::Width(map.rect), CV_32FC2);
  // Walks both sides as one run of x and y values: create gives a continuous matrix, and
  // map.positions has to be packed without gaps between rows. Values have 16 fractional bits, so
  // 98304 becomes 1.5.
  for (size_t i = 0; i < 2 * positions->total(); ++i)
    positions->ptr<float>()[i] = static_cast<float>(map.positions[static_cast<int64_t>(i)]) / 65536;
}

void MeasureTemplates(Portrait& portrait) {
  static MakeupContext* const context = portrait.context;
  static MkImage frame = MK_ToInternalImage(&portrait.image);
  static Drawn shadow(drawn_makeup::EyeShadow()), blush(drawn_makeup::Blush());
  static OwnedMask mask;
  static cv::Mat positions, out, affine;
  // One eye on a grid of 4 pixels: the other lies on a single spot, and the face counts as small.
  context->foreheadPoints[1] = context->faceContour[4];
  std::fill_n(context->eyeQuads[1], 4, MkPoint{100, 100});
  const auto build = [] {
    // Cleared so that the maps are built again rather than taken as done.
    context->templateMaps.shadowDone = false;
    // The pool is taken out for the call to keep our side on one thread like the peer, and put
    // back after it.
    BK_ThreadPool* const pool = std::exchange(context->pool, nullptr);
    static_cast<void>(MK_PrepareEyeShadowMaps(context, 0, &shadow.shape, &frame));
    context->pool = pool;
  };
  // One build ahead of the timing, as the peer needs finished positions. map refers to the
  // context's own entry and so follows later builds, while positions keeps the values of this one.
  build();
  static const MkCoordMap& map = context->templateMaps.shadow[0];
  PositionsOf(map, &positions);
  const auto remap = [] { cv::remap(shadow.pixels, out, positions, cv::noArray(), cv::INTER_LINEAR); };
  Measure("eye shadow map of one eye against remap (at most 4)/ours", build);
  Measure("eye shadow map of one eye against remap (at most 4)/peer", remap);
  Measure("template through a map against remap (at most 1.3)/ours",
          [] { static_cast<void>(MK_MergeMask(nullptr, &shadow.plane, &map, kMergeNearest, 0, &mask)); });
  Measure("template through a map against remap (at most 1.3)/peer", remap);

  static MkPoint points[3];
  cv::Point2f from[3], onto[3];
  for (int i = 0; i < 3; ++i) {
    points[i] = {static_cast<float>(blush.shape.points[i][0]), static_cast<float>(blush.shape.points[i][1])};
    from[i] = {points[i].x, points[i].y};
  }
  const auto lay = [] {
    static_cast<void>(MK_BuildTemplateMask(nullptr, &blush.plane, points, context->cheekPoints[0], &mask, 0, 0, 0));
  };
  lay();
  // A copy, because mask is also the target of the merge loop above and its rect may change.
  static const MkRect place = mask->rect;
  for (int i = 0; i < 3; ++i) {
    const MkPoint p = context->cheekPoints[0][i];
    // warpAffine's output starts at the corner of place, so the cheek points are taken relative to
    // it: x 500 with left 420 gives 80.
    onto[i] = {p.x - static_cast<float>(place.left), p.y - static_cast<float>(place.top)};
  }
  // Three point pairs fix the matrix from template to cheek; warpAffine inverts it itself.
  affine = cv::getAffineTransform(from, onto);
  Measure("blush mask of one cheek against warpAffine (at most 1.2)/ours", lay);
  Measure("blush mask of one cheek against warpAffine (at most 1.2)/peer", [] {
    cv::warpAffine(blush.pixels, out, affine, {kit::Width(place), kit::Height(place)}, cv::INTER_LINEAR);
  });
}

void MeasureLidMap() {
  static Portrait portrait;
  static MakeupContext* const context = portrait.context;
  static Drawn liner(drawn_makeup::Liner());
  static cv::Mat positions, out;
  liner.shape.image.format = MK_FMT_GREY;
  // The shape carries pointers into liner, which is static and so stays valid for the loops.
  context->eyeliner.upper = liner.shape;
  std::fill_n(context->eyeQuads[1], 4, MkPoint{100, 100});  // only one eye gets a map
  const auto build = [] {
    // Reset before each call so that maps of an earlier run are not reused.
    context->templateMaps.region = -1;
    BK_ThreadPool* const pool = std::exchange(context->pool, nullptr);
    Must(MK_PrepareEyeTemplateMasks(context, kLinerRegion, 0));
    context->pool = pool;
  };
  build();
  PositionsOf(context->templateMaps.upper[0], &positions);
  Measure("lid map of one eye against remap (at most 2.5)/ours", build);
  Measure("lid map of one eye against remap (at most 2.5)/peer",
          [] { cv::remap(liner.pixels, out, positions, cv::noArray(), cv::INTER_LINEAR); });
}

void MeasureIrises() {
  static Portrait portrait;  // of its own: the others change theirs
  static const MkImage& frame = portrait.context->frame;
  static const pixels::View view = kit::PixelsOf(frame);
  static irisdetect::Eye eyes[2];
  static irisdetect::Circle irises[2];
  static cv::Mat out;
  Must(MK_GetEyeMasks(portrait.context, &eyes[0].mask, &eyes[1].mask));
  for (int i = 0; i < 2; ++i)
    for (int k = 0; k < 4; ++k) {
      const MkPoint& p = portrait.context->eyeQuads[i][k];
      // Points are cut to whole pixels: 812.7 becomes 812.
      eyes[i].points[k] = {static_cast<int>(p.x), static_cast<int>(p.y)};
    }
  Measure("iris search, both eyes, against GaussianBlur (at most 0.4)/ours",
          [] { Must(QIRIS_LocateIrises(nullptr, nullptr, view, eyes, irises)); });
  Measure("iris search, both eyes, against GaussianBlur (at most 0.4)/peer", [] {
    const cv::Mat luma(frame.height, frame.width, CV_8U, frame.plane[0], static_cast<size_t>(frame.pitch[0]));
    // The blur goes over the whole luma plane. Sigma 0 lets OpenCV derive it from the side of 5:
    // 0.3 * (2 - 1) + 0.8 = 1.1.
    cv::GaussianBlur(luma, out, {5, 5}, 0);
  });
}

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  static Portrait portrait;
  static MkMask lips = {};
  if (MK_GetLipMask(portrait.context, &lips) != kOk) return 1;
  const MkRect box = lips.rect;
  static const cv::Rect place(box.left, box.top, box.right - box.left, box.bottom - box.top);
  static const cv::Mat luma(portrait.image.height, portrait.image.width, CV_8U, portrait.image.plane[0],
                            static_cast<size_t>(portrait.image.pitch[0]));
  // guide and mask are clones, so the peer keeps its input when the loop below has the lip mask
  // made anew.
  static const cv::Mat guide = luma(place).clone();
  static const cv::Mat mask =
      cv::Mat(place.height, place.width, CV_8U, lips.data, static_cast<size_t>(lips.pitch)).clone();
  static OwnedMask kept(nullptr, &box);
  MK_CopyMaskOverlap(&lips, kept.get());
  static cv::Mat out, colours, hsv;
  cv::cvtColor(guide, colours, cv::COLOR_GRAY2BGR);

  static_cast<void>(Lip_SetBeautyLevels(portrait.context, 30, 0));
  Measure("lip beauty with its mask against guidedFilter r 8 (at most 2)/ours", [] {
    // New landmarks first, so that each run pays for the mask as well as for the beauty step.
    portrait.Forget();
    static_cast<void>(Lip_ProcessLipBeauty(portrait.context, &portrait.image));
  });
  Measure("lip beauty with its mask against guidedFilter r 8 (at most 2)/peer",
          [] { cv::ximgproc::guidedFilter(guide, mask, out, 8, 800); });

  static MkImage frame = MK_ToInternalImage(&portrait.image);
  Measure("lipstick colour against cvtColor to HSV and back (at most 3)/ours",
          [] { MK_BlendColor(&frame, kept.get(), 0x3010B0, 128, MK_BLEND_HSV); });
  Measure("lipstick colour against cvtColor to HSV and back (at most 3)/peer", [] {
    cv::cvtColor(colours, hsv, cv::COLOR_BGR2HSV);
    cv::cvtColor(hsv, out, cv::COLOR_HSV2BGR);
  });
  MeasureTemplates(portrait);
  MeasureLidMap();
  MeasureIrises();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
