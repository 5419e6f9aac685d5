// The picture kit against OpenCV and libyuv, one thread, pictures of 4000 x 3000.
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include <opencv2/imgproc.hpp>
#include <opencv2/ximgproc.hpp>
#include <random>

#include "kit/box_mean.h"
#include "kit/convert.h"
#include "kit/guided_filter.h"
#include "kit/mask.h"
#include "kit/pyramid.h"
#include "kit/resize.h"
#include "measure.h"

namespace {

// Times box means, conversions, enlarging, a pyramid step, square morphology and guided filters
// against library calls. Plane and Picture own random pixels, and accessors such as In and Out
// build their object on the first call and return that same one afterwards. The first four groups
// of loops share these buffers and overwrite some of them, so contents can depend on what ran
// before while sizes stay fixed; GuidedFilters has smaller planes of its own. Static storage keeps
// the pixels alive until the benchmarks have run.
constexpr int kWidth = 4000, kHeight = 3000;

void FillRandom(uint8_t* data, int64_t bytes) {
  // A fixed seed makes runs comparable; two buffers of one size also start with equal bytes.
  std::mt19937 random(1);
  for (int64_t i = 0; i < bytes; ++i) data[i] = static_cast<uint8_t>(random());
}

struct Plane {
  // own has to stay declared before mat: members are initialised in that order, and mat is a
  // header over own's memory with the same pitch, so both sides work on the same pixels. Padding
  // at the row ends is filled too.
  Plane(int width, int height) : own(nullptr, width, height), mat(height, width, CV_8U, own->data, own->pitch) {
    FillRandom(own->data, own->pitch * height);
  }
  OwnedPlane own;
  cv::Mat mat;
};

struct Picture {
  explicit Picture(uint32_t format) : own(nullptr, format, kWidth, kHeight) {
    // A second plane means half as many rows again: 3000 rows at a pitch of 4000 give 18,000,000
    // bytes. Otherwise the factor is 2 / 2, leaving the pitch times the height.
    FillRandom(own->buffer, int64_t{own->pitch[0]} * kHeight * (own->plane[1] != nullptr ? 3 : 2) / 2);
  }
  OwnedImage own;
};

Plane& In() {
  static Plane plane(kWidth, kHeight);
  return plane;
}
Plane& Out() {
  static Plane plane(kWidth, kHeight);
  return plane;
}
Picture& Nv21() {
  static Picture picture(kKitNv21);
  return picture;
}
Picture& Bgr() {
  static Picture picture(kKitBgr);
  return picture;
}
Picture& Yuv() {
  static Picture picture(kKitYuv);
  return picture;
}
Picture& Yuyv() {
  static Picture picture(kKitYuyv);
  return picture;
}
// A header over the shared picture. cvtColor keeps a destination that already has the right size
// and type, so loops that convert into it fill Bgr() itself.
cv::Mat BgrMat() { return {kHeight, kWidth, CV_8UC3, Bgr().own->buffer, static_cast<size_t>(Bgr().own->pitch[0])}; }

void BoxMeans() {
  for (const int radius : {2, 8, 31, 63}) {
    const std::string name = "box mean r " + std::to_string(radius);
    Measure(name + "/ours",
            [radius] { Must(BK_BoxMeanParallel(nullptr, nullptr, In().own.get(), Out().own.get(), radius)); });
    Measure(name + "/peer", [radius] {
      // blur takes a side, not a radius: radius 31 gives 2 * 31 + 1 = 63.
      cv::blur(In().mat, Out().mat, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, cv::BORDER_REPLICATE);
    });
  }
  Measure("box mean clipped side 11/ours", [] {
    Must(BK_BoxMeanClipped(nullptr, In().own->data, In().own->pitch, kit::kU8, Out().own->data, Out().own->pitch,
                           kit::kU8, kWidth, kHeight, 11));
  });
  Measure("box mean clipped side 11/peer", [] {
    cv::blur(In().mat, Out().mat, {11, 11}, {-1, -1}, cv::BORDER_REPLICATE);
  });
}

void Conversions() {
  const auto nv21_by_opencv = [] {
    // OpenCV wants NV21 as one plane of 4500 rows, 3000 of luma and 1500 of colour. No step is
    // given, so the pitch has to be 4000 and the colour has to follow the luma directly.
    const cv::Mat frame(kHeight * 3 / 2, kWidth, CV_8U, Nv21().own->buffer);
    cv::Mat out = BgrMat();
    cv::cvtColor(frame, out, cv::COLOR_YUV2BGR_NV21);
  };
  const auto nv21_by_libyuv = [] {
    const BK_Image& frame = *Nv21().own;
    libyuv::NV21ToRGB24(frame.plane[0], frame.pitch[0], frame.plane[1], frame.pitch[1], Bgr().own->buffer,
                        Bgr().own->pitch[0], kWidth, kHeight);
  };
  const auto nv21_to_bgr = [] { Must(BK_ConvertImage(Nv21().own.get(), Bgr().own.get())); };
  Measure("NV21 to BGR against OpenCV/ours", nv21_to_bgr);
  Measure("NV21 to BGR against OpenCV/peer", nv21_by_opencv);
  Measure("NV21 to BGR against libyuv/ours", nv21_to_bgr);
  Measure("NV21 to BGR against libyuv/peer", nv21_by_libyuv);
  Measure("BGR to NV21/ours", [] { Must(BK_ConvertImage(Bgr().own.get(), Nv21().own.get())); });
  Measure("BGR to NV21/peer", [] {
    // An empty Mat in each run, so the peer's time includes its allocation.
    cv::Mat frame;
    cv::cvtColor(BgrMat(), frame, cv::COLOR_BGR2YUV_I420);
  });
  const auto bgr_to_yuv_by_opencv = [] {
    cv::Mat out(kHeight, kWidth, CV_8UC3, Yuv().own->buffer);
    cv::cvtColor(BgrMat(), out, cv::COLOR_BGR2YUV);
  };
  Measure("BGR to YUV/ours", [] { Must(BK_ConvertImage(Bgr().own.get(), Yuv().own.get())); });
  Measure("BGR to YUV/peer", bgr_to_yuv_by_opencv);
  Measure("YUV to BGR/ours", [] { Must(BK_ConvertImage(Yuv().own.get(), Bgr().own.get())); });
  Measure("YUV to BGR/peer", [] {
    cv::Mat out = BgrMat();
    cv::cvtColor(cv::Mat(kHeight, kWidth, CV_8UC3, Yuv().own->buffer), out, cv::COLOR_YUV2BGR);
  });
  // As many pixels, with colours; there is no peer for this way.
  Measure("NV21 to YUV/ours", [] { BK_DownscaleImage(Nv21().own.get(), Yuv().own.get(), 1, 1); });
  Measure("NV21 to YUV/peer", nv21_by_opencv);
  Measure("YUV to NV21/ours", [] { BK_DownscaleImage(Yuv().own.get(), Nv21().own.get(), 1, 1); });
  Measure("YUV to NV21/peer", nv21_by_opencv);
  Measure("YUYV to YUV/ours", [] { BK_DownscaleImage(Yuyv().own.get(), Yuv().own.get(), 1, 1); });
  Measure("YUYV to YUV/peer", nv21_by_opencv);
  Measure("YUV to YUYV/ours", [] { BK_DownscaleImage(Yuv().own.get(), Yuyv().own.get(), 1, 1); });
  Measure("YUV to YUYV/peer", nv21_by_opencv);
}

void Sizes() {
  for (const int factor : {2, 4, 6, 8}) {
    // Built on the first pass of the loop and kept: 500 x 375 pixels, so the factors give 1000 x
    // 750 up to the full 4000 x 3000.
    static Plane small(kWidth / 8, kHeight / 8);
    const std::string name = "enlarge by " + std::to_string(factor);
    const auto part = [factor] {
      return BK_PlaneSubView(Out().own.get(), 0, 0, kWidth / 8 * factor, kHeight / 8 * factor);
    };
    Measure(name + "/ours", [part, factor] {
      BK_Plane out = part();
      Must(BK_PlaneUpsampleInt(nullptr, nullptr, small.own.get(), &out, factor));
    });
    Measure(name + "/peer", [factor] {
      cv::Mat out = Out().mat(cv::Rect(0, 0, kWidth / 8 * factor, kHeight / 8 * factor));
      cv::resize(small.mat, out, out.size(), 0, 0, cv::INTER_LINEAR);
    });
  }
  static BK_Pyramid pyramid;
  Must(BK_PyrCreate(nullptr, &pyramid, kKitGrey, kWidth, kHeight, nullptr, nullptr, nullptr, 2, 0, 1));
  const BK_Image grey = [] {
    BK_Image image = {};
    BK_PlaneAsGrayImage(In().own.get(), &image);
    return image;
  }();
  // Loaded once, ahead of the loops, so that just the building is timed.
  Must(BK_PyrTransferImage(&pyramid, &grey, 1));
  Measure("pyramid: reduce and take details/ours", [] { Must(BK_PyrBuild(nullptr, &pyramid)); });
  Measure("pyramid: reduce and take details/peer", [] {
    cv::Mat half, up, detail;
    cv::pyrDown(In().mat, half);
    cv::pyrUp(half, up);
    // Differences are signed and saturate: 200 - 50 is stored as 127.
    cv::subtract(In().mat, up, detail, cv::noArray(), CV_8S);
  });
}

void Squares() {
  for (const int size : {3, 7, 21}) {
    // Captured by value below: the copied headers share the reference-counted kernel and keep it
    // alive after this pass.
    const cv::Mat square = cv::getStructuringElement(cv::MORPH_RECT, {size, size});
    const std::string name = " a square of " + std::to_string(size);
    Measure("dilate" + name + "/ours",
            [size] { Must(BK_DilateSquare(nullptr, In().own.get(), Out().own.get(), size)); });
    Measure("dilate" + name + "/peer", [square] { cv::dilate(In().mat, Out().mat, square); });
    Measure("erode" + name + "/ours", [size] { Must(BK_ErodeSquare(nullptr, In().own.get(), Out().own.get(), size)); });
    Measure("erode" + name + "/peer", [square] { cv::erode(In().mat, Out().mat, square); });
  }
}

void GuidedFilters() {
  static Plane guide(1000, 750), in(1000, 750), out(1000, 750);
  // Radius 16 and eps 100, the same 16 and 100 that our calls receive.
  const auto peer = [] { cv::ximgproc::guidedFilter(guide.mat, in.mat, out.mat, 16, 100); };
  Measure("guided filter for masks/ours", [] {
    BK_Image images[3] = {};
    Plane* planes[3] = {&guide, &in, &out};
    // The planes are wrapped anew in each run, which counts towards its time.
    for (int i = 0; i < 3; ++i) BK_PlaneAsGrayImage(planes[i]->own.get(), &images[i]);
    Must(BK_GuidedFilter(nullptr, &images[0], &images[1], &images[2], 16, 1, 100));
  });
  Measure("guided filter for masks/peer", peer);
  Measure("guided filter for skin/ours", [] {
    const BK_Buffer g = BK_PlaneToBuffer(guide.own.get()), x = BK_PlaneToBuffer(in.own.get());
    BK_Buffer d = BK_PlaneToBuffer(out.own.get());
    Must(BK_FastGuidedFilterB(nullptr, &g, nullptr, &x, &d, 16, 1, 100, 100));
  });
  Measure("guided filter for skin/peer", peer);
}

}  // namespace

int main(int argc, char** argv) {
  cv::setNumThreads(1);
  BoxMeans();
  Conversions();
  Sizes();
  Squares();
  GuidedFilters();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
