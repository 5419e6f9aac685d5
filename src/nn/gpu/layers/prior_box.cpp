// The boxes that a detector lays over the picture: DetectionOutput moves them onto the faces.
#include "nn/gpu/device/half.h"
#include "nn/gpu/layers/layers.h"
#include "nn/model/detections.h"

namespace nngpu {
namespace {

uint32_t Load(Layer* layer, WeightLoader* loader) {
  for (int i = 0; i < 3; ++i) {
    int32_t count = 0;
    if (loader->Counted(std::max(layer->Int(i), 0), &layer->values[i], &count)) continue;
    Log("NET INIT LOADMODEL ERROR! %d, %d\n", count, layer->Int(i));
    return kBadWeights;
  }
  return 0;
}

bool Shape(const Layer& layer) { return layer.out->h == 2 && layer.out->c == 1; }

// They follow from the sizes alone: computed once, written in every pass, since the image serves others too.
uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &map = layer.in[0], &picture = layer.in[1], &out = *layer.out;
  nn::PriorLists lists;
  for (int i = 0; i < 3; ++i)
    lists.values[i] = layer.values[i].data(), lists.counts[i] = static_cast<int64_t>(layer.values[i].size());
  const int64_t boxes = nn::PriorsPerCell(layer.words, lists);
  if ((lists.counts[1] != 0 && lists.counts[1] != lists.counts[0]) || boxes > out.w ||
      out.w != int64_t{map.h} * map.w * boxes * 4)
    return kBadModel;
  std::vector<float> values(static_cast<size_t>(out.Size()));
  nn::WritePriors(layer.words, lists, map.h, map.w, picture.h, picture.w, out.w, values.data());
  Step& step = builder->Add(Step::kWrite);
  step.halves.resize(values.size());
  FloatsToHalves(values.data(), static_cast<int64_t>(values.size()), step.halves.data());
  return 0;
}

}  // namespace

const LayerKind kPriorBoxLayer = {.loadError = "rvPriorBox",
                                  .planError = "rvSetPriorBoxOutImg_cl",
                                  .frontError = "rvPriorBoxInter_cl",
                                  .minInputs = 2,
                                  .load = Load,
                                  .shape = Shape,
                                  .build = Build};

}  // namespace nngpu
