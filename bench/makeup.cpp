// Lips against OpenCV over the same pixels, one thread, on the portrait enlarged to a camera still.
#include "features/makeup/makeup.h"

#include <benchmark/benchmark.h>

#include <fstream>
#include <opencv2/imgproc.hpp>
#include <opencv2/ximgproc.hpp>

#include "kit/layout.h"
#include "makeup/blend.h"
#include "makeup/context.h"
#include "measure.h"
#include "source_dir.h"
#include "tools/common/frames.h"
#include "tools/common/picture.h"

namespace {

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
      for (float& at : point) at = kScale * (at + 0.5f) - 0.5f;
    }
    if (!ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/portrait.png", &picture).empty()) std::abort();
    picture = Enlarge(picture, kScale);
    frame = FrameOf(picture.bgr, picture.width, picture.height);
    image.format = kit::LayoutOf(frame->format)->makeup;
    image.width = frame->width;
    image.height = frame->height;
    for (int i = 0; i < 2; ++i) image.plane[i] = frame->plane[i], image.pitch[i] = frame->pitch[i];
    if (MK_Create(nullptr, &context) != kOk || MK_SetImage(context, &image) != kOk) std::abort();
    Forget();
  }
  ~Portrait() { MK_Destroy(context); }

  // Every frame brings new landmarks, and with them a new lip mask.
  void Forget() { static_cast<void>(MK_SetFaceLandmarks(context, points, 122)); }

  float points[122][2];
  OwnedImage frame;
  ImageDesc image = {};
  MakeupContext* context = nullptr;
};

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
  static const cv::Mat guide = luma(place).clone();
  static const cv::Mat mask =
      cv::Mat(place.height, place.width, CV_8U, lips.data, static_cast<size_t>(lips.pitch)).clone();
  static OwnedMask kept(nullptr, &box);
  MK_CopyMaskOverlap(&lips, kept.get());
  static cv::Mat out, colours, hsv;
  cv::cvtColor(guide, colours, cv::COLOR_GRAY2BGR);

  static_cast<void>(Lip_SetBeautyLevels(portrait.context, 30, 0));
  Measure("lip beauty with its mask against guidedFilter r 8 (at most 2)/ours", [] {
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
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
