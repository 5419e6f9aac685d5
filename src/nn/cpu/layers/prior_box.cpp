// The boxes that a detector lays over the picture: DetectionOutput moves them onto the faces.
#include "nn/cpu/layers/layers.h"
#include "nn/model/detections.h"

namespace nncpu {
namespace {

uint32_t Check(const Layer& layer) {
  const int32_t smallest = layer.Int(0), largest = layer.Int(1);
  return smallest >= 0 && layer.Int(2) >= 0 && (largest == 0 || largest == smallest) ? 0 : kRavelBadModel;
}

uint32_t Load(Layer* layer, WeightLoader* loader) {
  static constexpr const char* kWords[][2] = {
      {"iMinSizeSize", "stMinSizesVec"}, {"iMaxSizeSize", "stMaxSizesVec"}, {"iAspectRateNum", "stAspectRatiosVec"}};
  for (int i = 0; i < 3; ++i) {
    int32_t count = 0;
    if (loader->Counted(layer->Int(i), &layer->weights[i], &count)) continue;
    Log("%s: %d, %s.iVectLenth: %d \n", kWords[i][0], count, kWords[i][1], layer->Int(i));
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t Run(const Layer& layer) {
  const Tensor &map = layer.in[0], &picture = layer.in[1], &out = *layer.out;
  nn::PriorLists lists;
  for (int i = 0; i < 3; ++i) lists.values[i] = layer.weights[i].data, lists.counts[i] = layer.weights[i].count;
  if (out.c != 1 || out.h < 2 || out.w != Times({map.Plane(), nn::PriorsPerCell(layer.words, lists), 4})) return 787;
  nn::WritePriors(layer.words, lists, map.h, map.w, picture.h, picture.w, out.w, out.data);
  return 0;
}

}  // namespace

const LayerKind kPriorBoxLayer = {.loadError = "PriorBox Param Set Err: %x \n",
                                  .planWord = "PriorBox",
                                  .minInputs = 2,
                                  .check = Check,
                                  .load = Load,
                                  .run = Run};

}  // namespace nncpu
