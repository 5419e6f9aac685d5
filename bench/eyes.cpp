// Eyes and brows against OpenCV and against skin smoothing, one thread.
#include "features/eyes/eyes.h"

#include <opencv2/imgproc.hpp>

#include "features/eyes/eye_bright.h"
#include "features/skin/smoothing/skin_soften.h"
#include "kit/convert.h"
#include "kit/mask.h"
#include "kit/shapes.h"
#include "makeup/makeup.h"
#include "measure.h"
#include "tools/common/drawn_face.h"

namespace {

constexpr int kWidth = 250, kHeight = 104;  // of one eye in a face 1,200 pixels wide

void FillNoise(const BK_Plane& plane) {
  uint32_t random = 1;
  for (int64_t i = 0; i < plane.pitch * plane.height; ++i)
    plane.data[i] = static_cast<uint8_t>(40 + ((random = random * 1664525 + 1013904223) >> 27));
}

struct Eye {
  Eye() : frame(nullptr, kKitNv21, kWidth, kHeight), mask(nullptr, kWidth, kHeight) {
    std::fill_n(frame->plane[1], frame->pitch[1] * kHeight / 2, uint8_t{122});
    FillNoise(BK_LumaPlaneOfImage(frame.get()));
    BK_PlaneFill(mask.get(), 1);
    const kit::Point lids[4] = {{4, 52}, {125, 6}, {246, 52}, {125, 98}};
    BK_FillEllipse(mask->data, mask->pitch, kWidth, kHeight, lids, 255);
    region = {{0, 0, kWidth, kHeight}, *frame, *mask, {{125, 50}, 48}};
  }
  OwnedImage frame;
  OwnedPlane mask;
  eyes::EyeRegion region;
};

// A still of 12 megapixels with one face 1,200 pixels wide.
struct Still {
  Still() : pixels(nullptr, kKitNv21, 4000, 3000) {
    DrawnPicture drawn(4000, 3000);
    drawn.AddFace(800, 300, 4.45);
    BK_Image bgr = {4000, 3000, kKitBgr, 0, {12000}, {}, drawn.bgr.data()};
    static_cast<void>(BK_ConvertImage(&bgr, pixels.get()));
    static_cast<BK_Image&>(image) = *pixels;
    image.format = 4;
    points = drawn.points[0];
    std::copy_n(drawn.rects[0].begin(), 4, rect[0]);
    landmarks = {reinterpret_cast<const float(*)[2]>(points.data()), 122};
    irises = {static_cast<int32_t>(points[120][0]),
              static_cast<int32_t>(points[120][1]),
              static_cast<int32_t>(points[121][0]),
              static_cast<int32_t>(points[121][1]),
              36,
              36};
    CorvaneFaceInput faces = {};
    faces.rects = rect;
    faces.roll = &roll;
    faces.landmarks = &landmarks;
    faces.eye_records = &irises;
    faces.count = 1;
    static_cast<void>(Corvane_Init(nullptr, kCorvaneFaceless, &context));
    static_cast<void>(MK_Create(nullptr, &faces.makeup));
    static_cast<void>(Corvane_SetInput(context, &image, &faces, nullptr));
    static_cast<void>(Corvane_PrepareMasks(context, faces.makeup, nullptr, nullptr, nullptr));
    context->makeup = faces.makeup;
    BK_ThreadsUninit(std::exchange(context->pool, nullptr));  // one thread
  }
  OwnedImage pixels;
  EngineImage image = {};
  DrawnPicture::Points points;
  int32_t rect[1][4];
  int64_t roll = 0;
  kit::LandmarkSet landmarks;
  CorvaneEyeRecord irises;
  CorvaneContext* context = nullptr;
};

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  static const Eye eye;
  static Eye toned;
  Measure("one eye against OpenCV's steps (at most 3)/ours", [] {
    static_cast<void>(BK_CopyImage(eye.frame.get(), toned.frame.get()));
    static_cast<void>(EyeBright_ToneEye(nullptr, toned.region, 30, 30));
  });
  static cv::Mat yuv(kHeight * 3 / 2, kWidth, CV_8U, cv::Scalar(120)), bgr, back, out;
  Measure("one eye against OpenCV's steps (at most 3)/peer", [] {
    for (int i = 0; i < 2; ++i) {
      cv::cvtColor(yuv, bgr, cv::COLOR_YUV2BGR_NV21);
      cv::cvtColor(bgr, back, cv::COLOR_BGR2YUV_I420);
    }
    cv::medianBlur(bgr, out, 3);
    cv::blur(bgr, out, {15, 15});
    cv::blur(bgr, out, {31, 31});
    cv::erode(yuv, out, cv::Mat::ones(11, 11, CV_8U));
  });

  static Still still;
  static const int64_t thirty = 30, thirty_five = 35, none = 0;
  static_cast<void>(EyeBright_SetLevels(still.context, &thirty, &thirty, &none));
  static_cast<void>(Eyebrow_SetLevels(still.context, &thirty_five, &none));
  static_cast<void>(PupilLine_SetLevels(still.context, &thirty));
  Measure("defaults of a still against skin smoothing (at most 0.05)/ours", [] {
    static_cast<void>(EyeBright_Process(still.context, &still.image, &still.image));
    static_cast<void>(Eyebrow_Process(still.context, &still.image));
  });
  Measure("lash line of the same still/ours",
          [] { static_cast<void>(PupilLine_Process(still.context, &still.image, &still.image)); });
  static_cast<void>(SkinSoften_SetMode(still.context, 1));
  static_cast<void>(SkinSoften_SetLevels(still.context, &thirty));
  static_cast<void>(SkinSoften_SetColor(still.context, 0x4B644B));
  Measure("defaults of a still against skin smoothing (at most 0.05)/peer",
          [] { static_cast<void>(SkinSoften_Process(still.context, &still.image, &still.image)); });

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  return 0;
}
