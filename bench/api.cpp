// What the public objects cost beside the retouch itself, against plain copies and conversions of libyuv.
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include <algorithm>
#include <vector>

#include "api/image_algorithm.h"
#include "api/video_algorithm.h"
#include "platform/workers.h"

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
  for (auto _ : state) CVT_MergeChange(nullptr, &source, &before.desc, &after.desc, &destination);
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
