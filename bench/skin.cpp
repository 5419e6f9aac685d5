// The skin features against OpenCV, one thread unless said otherwise.
#include <benchmark/benchmark.h>

#include <opencv2/imgproc.hpp>
#include <opencv2/ximgproc.hpp>
#include <random>

#include "features/skin/smoothing/edge_smooth.h"
#include "features/skin/smoothing/haar.h"
#include "features/skin/smoothing/skin_soften.h"
#include "features/skin/smoothing/tone_table.h"
#include "features/skin/tone/still_tone.h"
#include "kit/mask.h"
#include "measure.h"
#include "tools/common/makeup.h"

namespace {

// Times the skin features on made-up pictures, each next to an OpenCV function as a yardstick.
// Rows come in pairs whose names share a prefix, which often states the highest ratio allowed
// between the two times. The pictures, tables and states are static, so the lambdas need no
// captures. Settings and tables are filled in before the benchmarks run at the end of main().
constexpr int kWidth = 2000, kHeight = 1500;

// Skin with noise and a few edges.
void FillPicture(uint8_t* data, int64_t width, int64_t height, int64_t pitch) {
  std::mt19937 random(1);
  // Steps of 20 every 97 columns and of 9 every 151 rows, with noise from 0 to 8 on top, so values
  // run from 120 to 177. At x = 100 and y = 160 the base is 120 + 20 + 9 = 149.
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x)
      data[y * pitch + x] = static_cast<uint8_t>(120 + x / 97 % 3 * 20 + y / 151 % 2 * 9 + random() % 9);
}

struct Plane {
  // mat is a view of own's memory, so our code and OpenCV work on the same pixels. own has to be
  // declared before mat, whose constructor reads its pointer and pitch.
  Plane(int width, int height) : own(nullptr, width, height), mat(height, width, CV_8U, own->data, own->pitch) {
    FillPicture(own->data, width, height, own->pitch);
  }
  OwnedPlane own;
  cv::Mat mat;
};

// A photo of 12 megapixels, all of it skin, with a context of its own.
struct Photo {
  Photo() : pixels(nullptr, kKitNv21, 4000, 3000), luma(3000, 4000, CV_8U, pixels->plane[0], pixels->pitch[0]) {
    // 3000 rows of luma and 1500 of interleaved chroma are filled in one go. This relies on the
    // chroma following the luma directly, with the same pitch.
    FillPicture(pixels->plane[0], 4000, 4500, pixels->pitch[0]);
    // Copies the description, not the pixels. The format is set afterwards, since this assignment
    // would overwrite it.
    static_cast<BK_Image&>(image) = *pixels;
    image.format = 4;
    Must(Corvane_Init(nullptr, 0x100010, &context));
    const CorvaneFaceInput faces = {};
    Must(Corvane_SetInput(context, &image, &faces, nullptr));
    Must(Corvane_PrepareMasks(context, makeup.get(), nullptr, nullptr, nullptr));
    // Must follow Corvane_PrepareMasks: filling both masks with 255 replaces what they held and
    // makes the whole photo count as skin.
    BK_PlaneFill(&context->skin_mask, 255);
    BK_PlaneFill(&context->copy_mask, 255);
  }
  // Runs before the members are destroyed, so the context ends while the image and the makeup
  // still exist.
  ~Photo() { Corvane_Uninit(context); }
  OwnedImage pixels;
  cv::Mat luma;
  EngineImage image = {};
  OwnedMakeup makeup;
  CorvaneContext* context = nullptr;
};

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  // The smaller planes are exactly 1000 x 750 and 500 x 375, as both sides divide by 4 without a
  // rest.
  static Plane in(kWidth, kHeight), out(kWidth, kHeight), weight(kWidth, kHeight), half(kWidth / 2, kHeight / 2);
  static Plane quarter(kWidth / 4, kHeight / 4);

  Measure("edge-preserving filter r 4 against boxFilter (at most 5)/ours", [] {
    Must(SkinSoften_EdgeSmooth(nullptr, nullptr, weight.own.get(), in.own.get(), out.own.get(), 4, 1, 100, 100, 1));
  });
  Measure("edge-preserving filter r 4 against boxFilter (at most 5)/peer", [] {
    // A radius of 4 means a window of 2 * 4 + 1 = 9 pixels.
    cv::boxFilter(in.mat, out.mat, -1, {9, 9});
  });
  Measure("guidedFilter r 4/peer", [] { cv::ximgproc::guidedFilter(in.mat, in.mat, out.mat, 4, 100); });

  static uint8_t table[256][256];
  // Fills the table before the peer's view below is made of it.
  Must(SkinSoften_BuildLut2D(nullptr, 35, 0, 0, table));
  Measure("lookup against LUT (at most 1.6)/ours",
          [] { skin_soften::ApplyLut2D(nullptr, table, *quarter.own, 2, *out.own); });
  // OpenCV's LUT takes one row of 256 entries, so the peer uses row 100 alone and has no second
  // index to look up.
  static const cv::Mat lut(1, 256, CV_8U, table[100]);
  Measure("lookup against LUT (at most 1.6)/peer", [] { cv::LUT(in.mat, lut, out.mat); });

  Measure("half size against pyrDown (at most 1)/ours",
          [] { Must(SkinSoften_HaarForward(in.own.get(), half.own.get())); });
  Measure("half size against pyrDown (at most 1)/peer", [] { cv::pyrDown(in.mat, half.mat); });

  static Photo photo;
  static const int64_t level = 30;
  // Mode, levels and colour go into the context once, before the first pass, and so aren't part of
  // the time.
  SkinSoften_SetMode(photo.context, 1);
  Must(SkinSoften_SetLevels(photo.context, &level));
  Must(SkinSoften_SetColor(photo.context, 0x4B644B));
  static cv::Mat smooth;
  Measure("photo of 12 megapixels against guidedFilter (at most 0.5)/ours",
          [] { Must(SkinSoften_Process(photo.context, &photo.image, &photo.image)); });
  Measure("photo of 12 megapixels against guidedFilter (at most 0.5)/peer",
          [] { cv::ximgproc::guidedFilter(photo.luma, photo.luma, smooth, 4, 100); });

  static SkinToneStillState state = {};
  // Weight and skin have half the photo's width and height.
  state.weight = OwnedPlane(nullptr, 2000, 1500);
  state.skin = OwnedPlane(nullptr, 2000, 1500);
  BK_PlaneFill(state.weight.get(), 200);
  BK_PlaneFill(state.skin.get(), 200);
  state.fairness = 50;
  state.rosiness = 30;
  Measure("skin tone against cvtColor twice (at most 4)/ours",
          [] { Must(SkinTone_ApplyStill(nullptr, nullptr, state, *photo.pixels)); });
  // OpenCV takes NV21 as one plane of 3000 * 3 / 2 = 4500 rows, so this view spans luma and chroma
  // together.
  static cv::Mat yuv(4500, 4000, CV_8U, photo.pixels->plane[0], photo.pixels->pitch[0]), bgr, back;
  Measure("skin tone against cvtColor twice (at most 4)/peer", [] {
    cv::cvtColor(yuv, bgr, cv::COLOR_YUV2BGR_NV21);
    // The way back writes I420, which holds as many bytes as NV21 but keeps its chroma in separate
    // planes.
    cv::cvtColor(bgr, back, cv::COLOR_BGR2YUV_I420);
  });

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  return 0;
}
