// What a call of the public objects costs: with faces to retouch, against OpenCV's guided filter; without, against
// plain copies and conversions of libyuv. "MB" is the memory at its peak beside the picture. With BELVISTA_STEPS set,
// the log's times of the steps are printed, too.
#include <benchmark/benchmark.h>
#include <libyuv.h>
#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <opencv2/ximgproc.hpp>
#include <random>
#include <string>
#include <vector>

#include "api/image_algorithm.h"
#include "api/video_algorithm.h"
#include "engine/log.h"
#include "measure.h"
#include "platform/workers.h"
#include "source_dir.h"
#include "tools/common/picture.h"

namespace {

struct Nv21 {
  std::vector<uint8_t> pixels;
  ImageDesc desc;
  Nv21(int width, int height, uint8_t value = 100) : pixels(static_cast<size_t>(width) * height * 3 / 2, value) {
    desc = {BELVISTA_NV21, width, height, 0, {pixels.data(), pixels.data() + width * height}, {width, width}};
  }
};

void CopyNv21(const Nv21& from, Nv21* to) {
  const int width = from.desc.width, height = from.desc.height;
  libyuv::CopyPlane(from.desc.plane[0], width, to->desc.plane[0], width, width, height);
  libyuv::CopyPlane(from.desc.plane[1], width, to->desc.plane[1], width, width, height / 2);
}

// Memory of the process in MB: "VmRSS" now, "VmHWM" at its peak.
double Memory(const char* which) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.rfind(which, 0) == 0) return std::atof(line.c_str() + std::strlen(which) + 1) / 1024;
  return 0;
}

// The one that ships with the project.
Picture Portrait() {
  Picture portrait;
  if (!ReadPicture(BELVISTA_SOURCE_DIR "/data/portrait/portrait.png", &portrait).empty()) std::abort();
  return portrait;
}

// The portrait, `factor` times as large, once in every cell.
Picture People(int width, int height, int columns, int rows, int factor) {
  Picture all(width, height);
  const Picture large = Enlarge(Portrait(), factor);
  for (int i = 0; i < columns * rows; ++i)
    Paste(&all, large, (2 * (i % columns) + 1) * width / columns / 2 - large.width / 2,
          (2 * (i / columns) + 1) * height / rows / 2 - large.height / 2);
  return all;
}

// The portrait's face from near, with acne: blood takes green and blue out of the light.
Picture Acne(int width, int height) {
  constexpr int kFactor = 12, kLeft = 60, kTop = 10;
  Picture all(width, height);
  Paste(&all, Enlarge(Crop(Portrait(), kLeft, kTop, width / kFactor + 1, height / kFactor + 1), kFactor), 0, 0);
  std::mt19937 random(1);
  for (int spot = 0; spot < 150; ++spot) {
    const int x = (190 - kLeft + random() % 70) * kFactor, y = (90 - kTop + random() % 90) * kFactor;
    const int radius = 8 + random() % 20;
    for (int v = -radius; v <= radius; ++v)
      for (int u = -radius; u <= radius; ++u) {
        const int taken = std::max(0, 90 - 90 * (u * u + v * v) / (radius * radius));  // of 256
        for (int c = 0; c < 2; ++c) all.at(x + u, y + v)[c] = all.at(x + u, y + v)[c] * (256 - taken) / 256;
      }
  }
  return all;
}

Nv21 FrameOfPeople(Picture picture) {
  Nv21 frame(picture.width, picture.height);
  const ImageDesc bgr = DescOf(&picture);
  if (imgconv::ConvertAny(nullptr, &bgr, &frame.desc) != 0) std::abort();
  return frame;
}

void PrintSteps(const char* text) {
  if (std::strstr(text, " ms") != nullptr && std::strstr(text, " 0 ms") == nullptr) std::fprintf(stderr, "%s\n", text);
}

void Retouch(benchmark::State& state, const Nv21& source, uint32_t people) {
  Nv21 destination(4000, 3000);
  Belvista_Image_Algorithm* object = nullptr;
  if (Create_Belvista_Image_Algorithm(0, &object) != 0 || object->Init() != 0) std::abort();
  FaceList faces = {};
  const auto process = [&] {
    Must(object->Process(&source.desc, &destination.desc, nullptr, &faces, nullptr, 0));
    if (faces.count != people) Must(-static_cast<int>(faces.count));
  };
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;  // the peak starts anew
  const double before = Memory("VmRSS");
  if (std::getenv("BELVISTA_STEPS") != nullptr) Nimbrel_SetLogCallback(PrintSteps);
  process();
  Nimbrel_SetLogCallback(Belvista_NullLog);
  state.counters["MB"] = Memory("VmHWM") - before;
  for (auto _ : state) process();
  object->Release();
}

// Argument: faces in each direction.
void StillWithFaces(benchmark::State& state) {
  const int side = static_cast<int>(state.range(0));
  Retouch(state, FrameOfPeople(People(4000, 3000, side, side, side == 1 ? 5 : 3)), side * side);
}
BENCHMARK(StillWithFaces)
    ->Name("still 4000x3000 with faces/ours")
    ->Arg(1)
    ->Arg(2)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void StillWithAcne(benchmark::State& state) { Retouch(state, FrameOfPeople(Acne(4000, 3000)), 1); }
BENCHMARK(StillWithAcne)->Name("still 4000x3000 with acne/ours")->Unit(benchmark::kMillisecond)->UseRealTime();

void GuidedFilter(benchmark::State& state) {
  const int side = static_cast<int>(state.range(0));
  const Nv21 source = FrameOfPeople(People(4000, 3000, side, side, side == 1 ? 5 : 3));
  const cv::Mat luma(3000, 4000, CV_8U, source.desc.plane[0]);
  cv::Mat smooth;
  cv::setNumThreads(1);
  for (auto _ : state) cv::ximgproc::guidedFilter(luma, luma, smooth, 8, 100);
}
BENCHMARK(GuidedFilter)
    ->Name("still 4000x3000 with faces/peer")
    ->Arg(1)
    ->Arg(2)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void VideoWithFace(benchmark::State& state) {
  const Nv21 source = FrameOfPeople(People(1920, 1080, 1, 1, 2));
  Nv21 destination(1920, 1080);
  Belvista_Video_Algorithm* object = nullptr;
  if (Create_Belvista_Video_Algorithm(0, &object) != 0 || object->Init() != 0) std::abort();
  for (auto _ : state) {
    FaceList faces = {};
    faces.count = 1;
    faces.rect[0] = {700, 200, 1220, 860};
    Must(object->Process(&source.desc, &destination.desc, &faces, nullptr, nullptr, 0));
  }
  object->Release();
}
BENCHMARK(VideoWithFace)->Name("video 1080p with one face/ours")->Unit(benchmark::kMillisecond)->UseRealTime();

void StillWithoutFace(benchmark::State& state) {
  Nv21 source(4000, 3000), destination(4000, 3000);
  auto* object = new Belvista_Image_Algorithm_Imp(std::make_unique<StoredFaces>());
  object->Init();
  for (auto _ : state) object->Process(&source.desc, &destination.desc, nullptr, nullptr, nullptr, 0);
  object->Release();
}
BENCHMARK(StillWithoutFace)->Name("still 4000x3000 without face/ours")->Unit(benchmark::kMillisecond);

void StillCopy(benchmark::State& state) {
  const Nv21 source(4000, 3000);
  Nv21 destination(4000, 3000);
  for (auto _ : state) CopyNv21(source, &destination);
}
BENCHMARK(StillCopy)->Name("still 4000x3000 without face/peer")->Unit(benchmark::kMillisecond);

constexpr int kWide = 4000, kHigh = 3000;

// Argument 1: into the source itself.
void WriteBack(benchmark::State& state) {
  platform::SetWorkerThreads(0);
  std::vector<uint8_t> bgr(size_t{kWide} * kHigh * 3, 90), result(bgr.size());
  ImageDesc source = {BELVISTA_BGR888, kWide, kHigh, 0, {bgr.data()}, {kWide * 3}}, destination = source;
  if (state.range(0) == 0) destination.plane[0] = result.data();
  const Nv21 before(kWide, kHigh), after(kWide, kHigh);
  // The face of a portrait: 1500 x 1500 pixels.
  for (int y = 700; y < 2200; ++y) std::fill_n(after.desc.plane[0] + y * kWide + 1200, 1500, 104);
  for (int y = 350; y < 1100; ++y) std::fill_n(after.desc.plane[1] + y * kWide + 1200, 1500, 104);
  for (auto _ : state) imgconv::MergeChange(nullptr, &source, &before.desc, &after.desc, &destination);
  platform::SetWorkerThreads(-1);
}
BENCHMARK(WriteBack)->Name("retouched 0x201 written back/ours")->Arg(0)->Unit(benchmark::kMillisecond);
BENCHMARK(WriteBack)->Name("retouched 0x201 written back/ours")->Arg(1)->Unit(benchmark::kMillisecond);

void Nv21ToBgr(benchmark::State& state) {
  const Nv21 source(kWide, kHigh);
  std::vector<uint8_t> bgr(size_t{kWide} * kHigh * 3);
  for (auto _ : state)
    libyuv::NV21ToRGB24(source.desc.plane[0], kWide, source.desc.plane[1], kWide, bgr.data(), kWide * 3, kWide, kHigh);
}
BENCHMARK(Nv21ToBgr)->Name("retouched 0x201 written back/peer")->Arg(0)->Unit(benchmark::kMillisecond);
BENCHMARK(Nv21ToBgr)->Name("retouched 0x201 written back/peer")->Arg(1)->Unit(benchmark::kMillisecond);

void VideoFrames(benchmark::State& state) {
  constexpr VideoStage kIdle[] = {{"one", [](EngineContext*, VideoFrame&) -> Result { return 0; }},
                                  {"two", [](EngineContext*, VideoFrame&) -> Result { return 0; }}};
  Nv21 source(1920, 1080), destination(1920, 1080);
  auto* object = new Belvista_Video_Algorithm_Imp(kIdle);
  object->Init();
  for (auto _ : state) object->Process(&source.desc, &destination.desc, nullptr, nullptr, nullptr, 0);
  object->Uninit();
  object->Release();
}
BENCHMARK(VideoFrames)->Name("video 1080p with idle stages/ours")->Unit(benchmark::kMillisecond)->UseRealTime();

void TwoCopies(benchmark::State& state) {
  const Nv21 source(1920, 1080);
  Nv21 slots[2] = {{1920, 1080}, {1920, 1080}}, destination(1920, 1080);
  for (int frame = 0; auto _ : state) {
    CopyNv21(source, &slots[frame]);
    frame ^= 1;
    CopyNv21(slots[frame], &destination);
  }
}
BENCHMARK(TwoCopies)->Name("video 1080p with idle stages/peer")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
