// The skin masks against OpenCV, one thread.
#include <benchmark/benchmark.h>

#include <opencv2/imgproc.hpp>

#include "measure.h"
#include "nn/gpu/picture_net.h"
#include "tests/skinmask/portrait.h"
#include "tests/skinmask/requests.h"

namespace {

// The portrait tiled over a frame, with a face for each tile.
struct Group {
  Group(int columns, int rows) : portrait(Portrait()) {
    const int side = portrait.picture.width;
    Picture picture(columns * side, rows * side);
    for (int y = 0; y < picture.height; ++y) {
      for (int x = 0; x < picture.width; ++x) {
        std::copy_n(portrait.picture.at(x % side, y % side), 3, picture.at(x, y));
      }
    }
    for (int i = 0; i < columns * rows; ++i) {
      const int x = i % columns * side, y = i / columns * side;
      std::array<int32_t, 4> rect = portrait.rect;
      for (int n = 0; n < 4; ++n) rect[n] += n % 2 == 0 ? x : y;
      auto points = portrait.points;
      for (auto& p : points) p = {p[0] + static_cast<float>(x), p[1] + static_cast<float>(y)};
      faces.Add(rect, 0, &points);
    }
    frame = FrameOf(picture.bgr, picture.width, picture.height);
    image = ImageOf(*frame);
  }
  FacePhoto portrait;
  OwnedImage frame;
  SkinMaskImage image;
  FaceRequest faces;
};

// What a network costs is not the question here.
Result Quarter(int32_t width, int32_t height, const uint8_t* const*, float* out) {
  std::fill_n(out, width * height / 2, 1.0f);
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  static const SkinContext context;

  static Group one(1, 1), ten(5, 2);
  static Mask mask(512, 512), wide(640, 256);
  static const SkinMaskFaces *face = one.faces.get(), *faces = ten.faces.get();
  Measure("one face, grabCut (at most 0.5)/ours", [] {
    SkinMaskPlane plane = mask.Plane();
    Must(SkinMask_ProcessImage(context, &one.image, face, &plane));
  });
  static const cv::Mat portrait(512, 512, CV_8UC3, one.portrait.picture.bgr.data());
  static cv::Mat crop;
  cv::resize(portrait(cv::Rect(163, 53, 125, 177)), crop, {85, 121}, 0, 0, cv::INTER_NEAREST);
  Measure("one face, grabCut (at most 0.5)/peer", [] {
    cv::Mat labels, background, skin;
    cv::grabCut(crop, labels, {10, 24, 65, 61}, background, skin, 1, cv::GC_INIT_WITH_RECT);
  });
  Measure("ten faces/ours", [] {
    SkinMaskPlane plane = wide.Plane();
    Must(SkinMask_ProcessImage(context, &ten.image, faces, &plane));
  });

  static const OwnedImage photo = FrameOf(std::vector<uint8_t>(4000 * 3000 * 3, 120), 4000, 3000);
  static const SkinMaskImage image = ImageOf(*photo);
  static const cv::Mat luma(3000, 4000, CV_8U, photo->plane[0], photo->pitch[0]);
  static const cv::Mat chroma(1500, 2000, CV_8UC2, photo->plane[1], photo->pitch[1]);
  static Mask small(500, 375);
  static cv::Mat a, b, c;
  Measure("by colour, nearest resize (at most 3)/ours", [] {
    SkinMaskPlane plane = small.Plane();
    Must(SkinMask_ProcessColorImage(context, &image, &plane));
  });
  Measure("by colour, nearest resize (at most 3)/peer", [] {
    cv::resize(luma, a, {500, 375}, 0, 0, cv::INTER_NEAREST);
    cv::resize(chroma, b, {250, 187}, 0, 0, cv::INTER_NEAREST);
  });

  nn::SetPictureNetDouble(Quarter);
  static SkinSegHandle* segmentation = nullptr;
  Must(SkinMask_SegCreate(nullptr, &segmentation));
  Measure("segmentation without network (at most 1.5)/ours", [] {
    const ImageDesc source = BK_ImageToExternalDesc(photo.get());
    const ImageDesc grey = {BELVISTA_GREY, 500, 375, 0, {small.pixels.data()}, {500}};
    Must(SkinMask_SegProcess(segmentation, &source, &grey, std::array<EngineFaceList, 1>{}.data()));
  });
  Measure("segmentation without network (at most 1.5)/peer", [] {
    static const cv::Mat found(512, 512, CV_8U, cv::Scalar(255));
    static cv::Mat planes(768, 512, CV_8U), bgr;
    cv::Mat small_luma = planes.rowRange(0, 512), small_chroma(256, 256, CV_8UC2, planes.ptr(512));
    cv::resize(luma, small_luma, {512, 512});
    cv::resize(chroma, small_chroma, {256, 256});
    cv::cvtColor(planes, bgr, cv::COLOR_YUV2BGR_NV21);
    cv::resize(found, c, {500, 375});
  });

  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  SkinMask_SegRelease(segmentation);
}
