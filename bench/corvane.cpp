// The masks of one still picture of 4000 x 3000 with a large face, step by step. The segmentation network is not among
// them: skin comes from the colour table, and its mask is then drawn to the picture's edges as the network's would be.
#include "corvane/corvane.h"

#include <benchmark/benchmark.h>

#include <algorithm>

#include "kit/mask.h"
#include "measure.h"
#include "tools/common/drawn_face.h"
#include "tools/common/frames.h"
#include "tools/common/makeup.h"

namespace {

struct Still {
  Still() {
    DrawnPicture drawn(4000, 3000);
    drawn.AddFace(700, 200, 5);
    frame = FrameOf(drawn.bgr, 4000, 3000);
    std::copy_n(drawn.points[0].data(), 122, points);
    std::copy_n(drawn.rects[0].data(), 4, rect);
    Must(Corvane_Init(nullptr, kCorvaneFaceless, &context));
    Set();
    Must(Corvane_PrepareMasks(context, makeup.get(), nullptr, nullptr, nullptr));
    mask = OwnedPlane(nullptr, context->copy_mask.width, context->copy_mask.height);
    refined = OwnedPlane(nullptr, context->copy_mask.width, context->copy_mask.height);
  }
  void Set() {
    const kit::LandmarkSet landmarks = {reinterpret_cast<const float(*)[2]>(points), 122};
    CorvaneFaceInput faces = {};
    faces.rects = &rect;
    faces.landmarks = &landmarks;
    faces.count = 1;
    const EngineImage image = EngineViewOf(*frame);
    Must(Corvane_SetInput(context, &image, &faces, nullptr));
  }

  OwnedImage frame;
  std::array<float, 2> points[122];
  int32_t rect[4];
  OwnedMakeup makeup;
  CorvaneContext* context = nullptr;
  OwnedPlane mask, refined;
};

void Prepare(Still* still) {
  still->Set();
  Must(Corvane_PrepareMasks(still->context, still->makeup.get(), nullptr, nullptr, nullptr));
  const BK_Plane& skin = still->context->skin_mask;
  Must(BK_RefineSkinMask(nullptr, still->frame.get(), &skin, still->refined.get(), (skin.width + skin.height) / 80));
}
void Eyes(Still* still) {
  Must(Corvane_EyeRegionMask(still->context, still->mask.get(), still->context->work_scale, nullptr));
}
void Mouth(Still* still) {
  Must(Corvane_MouthRegionMask(still->context, still->mask.get(), still->context->work_scale, nullptr));
}
template <auto Cut>
void CutRegion(Still* still) {
  Must(Cut(still->context, still->frame.get(), still->mask.get(), still->context->work_scale, nullptr));
}
void Levels(Still* still) {
  constexpr int64_t kLevels[10] = {70};
  Must(Corvane_BuildLevelMask(still->context, still->mask.get(), kLevels));
}
void SkinColour(Still* still) {
  uint32_t colour;
  Must(Corvane_SkinToneColour(still->context, still->frame.get(), &colour));
}

constexpr struct {
  const char* name;
  void (*run)(Still*);
} kSteps[] = {
    {"skin", Prepare},
    {"eyes", Eyes},
    {"mouth", Mouth},
    {"brows smoothing", CutRegion<Corvane_SoftenBrowMask>},
    {"brows tone", CutRegion<Corvane_ToneBrowMask>},
    {"nose wings", CutRegion<Corvane_ExcludeRegionA>},
    {"nose", CutRegion<Corvane_ExcludeRegionB>},
    {"jaw", CutRegion<Corvane_ExcludeRegionC>},
    {"levels", Levels},
    {"skin colour", SkinColour},
};

void All(Still* still) {
  for (const auto& step : kSteps) step.run(still);
}

}  // namespace

int main(int argc, char** argv) {
  static Still still;
  const auto add = [](const std::string& name, void (*run)(Still*)) {
    benchmark::RegisterBenchmark(name.c_str(), [run](benchmark::State& state) {
      for (auto _ : state) run(&still);
    })->UseRealTime();
  };
  add("masks 4000x3000/ours", All);
  for (const auto& step : kSteps) add(std::string("masks 4000x3000 ").append(step.name).append("/ours"), step.run);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
