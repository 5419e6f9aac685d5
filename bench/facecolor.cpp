// Face colour: the refinement of the skin mask against the same work in OpenCV, and a whole picture.
#include <benchmark/benchmark.h>

#include <opencv2/imgproc.hpp>

#include "corvane/corvane.h"
#include "features/facecolor/context.h"
#include "kit/mask.h"
#include "measure.h"
#include "tools/common/drawn_face.h"
#include "tools/common/frames.h"

namespace {

// A drawn face with a little noise, so that every colour level is met.
DrawnPicture Draw(int size, int faces = 1) {
  DrawnPicture drawn(size, size);
  const double scale = size / 512.0 / faces;
  for (int i = 0; i < faces; ++i) drawn.AddFace(size * i / faces, size / 4 * (faces > 1), scale);
  uint32_t seed = 1;
  for (uint8_t& byte : drawn.bgr) {
    seed = seed * 1664525 + 1013904223;
    byte = static_cast<uint8_t>(std::clamp(byte + static_cast<int>(seed >> 27) - 16, 0, 255));
  }
  return drawn;
}

struct Photo {
  explicit Photo(const DrawnPicture& picture)
      : drawn(picture), frame(FrameOf(picture.bgr, picture.width, picture.height)) {}
  DrawnPicture drawn;
  OwnedImage frame;
};

constexpr int kMask = 256;

void FillMasks(const DrawnPicture& drawn, BK_Plane* face, BK_Plane* skin) {
  for (int y = 0; y < kMask; ++y) {
    for (int x = 0; x < kMask; ++x) {
      const bool inside = drawn.skin[0].Contains(x * drawn.width / kMask, y * drawn.height / kMask);
      face->data[y * face->pitch + x] = inside ? 230 : 0;
      skin->data[y * skin->pitch + x] = inside || (x / 32 + y / 32) % 2 == 0 ? 200 : 0;
    }
  }
}

void Refine(benchmark::State& state) {
  const Photo photo(Draw(2048));
  OwnedPlane face(nullptr, kMask, kMask), skin(nullptr, kMask, kMask), work(nullptr, kMask, kMask);
  FillMasks(photo.drawn, face.get(), skin.get());
  for (auto _ : state) {
    Must(BK_PlaneCopy(skin.get(), work.get()));
    Must(facecolor::FaceColor_RefineSkinMask(nullptr, *photo.frame, *face, work.get()));
  }
}
BENCHMARK(Refine)->Name("refinement 256x256/ours");

void RefineOpenCv(benchmark::State& state) {
  cv::setNumThreads(1);
  const DrawnPicture drawn = Draw(2048);
  OwnedPlane face(nullptr, kMask, kMask), skin(nullptr, kMask, kMask);
  FillMasks(drawn, face.get(), skin.get());
  const cv::Mat picture(2048, 2048, CV_8UC3, const_cast<uint8_t*>(drawn.bgr.data()));
  const cv::Mat inside(kMask, kMask, CV_8UC1, face->data, static_cast<size_t>(face->pitch));
  const cv::Mat all(kMask, kMask, CV_8UC1, skin->data, static_cast<size_t>(skin->pitch));
  const cv::Mat outside = all > inside;
  const int channels[] = {0, 1, 2}, sizes[] = {16, 16, 16};
  const float range[] = {0, 256};
  const float* ranges[] = {range, range, range};
  cv::Mat small, first, second, result;
  for (auto _ : state) {
    cv::resize(picture, small, cv::Size(kMask, kMask), 0, 0, cv::INTER_NEAREST);
    cv::calcHist(&small, 1, channels, inside, first, 3, sizes, ranges);
    cv::calcHist(&small, 1, channels, outside, second, 3, sizes, ranges);
    cv::calcBackProject(&small, 1, channels, first, result, ranges);
    benchmark::DoNotOptimize(result.data);
  }
}
BENCHMARK(RefineOpenCv)->Name("refinement 256x256/peer");

void Picture(benchmark::State& state) {
  const int faces = static_cast<int>(state.range(1));
  const Photo photo(Draw(static_cast<int>(state.range(0)), faces));
  std::vector<FaceRect> rects;
  std::vector<FaceColorPoints> points;
  for (size_t i = 0; i < photo.drawn.points.size(); ++i) {
    const auto& r = photo.drawn.rects[i];
    rects.push_back({r[0], r[1], r[2], r[3]});
    points.push_back({reinterpret_cast<const float(*)[2]>(photo.drawn.points[i].data()), 122});
  }
  const ImageDesc desc = BK_ImageToExternalDesc(photo.frame.get());
  const FaceColorFaces found = {rects.data(), nullptr, points.data(), faces};
  FaceColorContext* context = nullptr;
  Must(FaceColor_Init(nullptr, 0x100010, &context));
  uint32_t colour;
  FaceColorResult out = {};
  out.colour = &colour;
  for (auto _ : state) {
    Must(FaceColor_SetFrame(context, &desc, &found));
    Must(FaceColor_Process(context, &desc, &out));
  }
  FaceColor_Uninit(context);
}
BENCHMARK(Picture)->Name("picture side faces/ours")->Args({1024, 1})->Args({3072, 1})->Args({3072, 10})->UseRealTime();

// The four scores and the region levels of a face 300 pixels wide, its masks made. Nobody waits for them: no peer.
void Scores(benchmark::State& state) {
  const Photo photo(Draw(512));
  const auto& r = photo.drawn.rects[0];
  const FaceRect rect = {r[0], r[1], r[2], r[3]};
  const FaceColorPoints points = {reinterpret_cast<const float(*)[2]>(photo.drawn.points[0].data()), 122};
  const ImageDesc desc = BK_ImageToExternalDesc(photo.frame.get());
  const FaceColorFaces found = {&rect, nullptr, &points, 1};
  FaceColorContext* context = nullptr;
  Must(FaceColor_Init(nullptr, 0x100010, &context));
  Must(FaceColor_SetFrame(context, &desc, &found));
  int64_t skin = 0, levels[1][5], lines = 0, under_eyes = 0, texture = 0;
  const FaceColorResult out = {nullptr, nullptr, &skin, levels, &lines, &under_eyes, &texture};
  Must(FaceColor_Process(context, &desc, &out));
  for (auto _ : state) Must(FaceColor_Process(context, &desc, &out));
  FaceColor_Uninit(context);
}
BENCHMARK(Scores)->Name("scores of a face/ours")->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
