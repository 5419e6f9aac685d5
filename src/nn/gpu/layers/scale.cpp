// A factor, and perhaps an addend, for each channel.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Load(Layer* layer, WeightLoader* loader) {
  std::vector<float> values;
  const int32_t channels = layer->in->Channels();
  // The factors come first in the weights and the addends second, so this order must hold.
  for (Owned* vector : {&layer->u, &layer->v}) {
    int32_t count = 0;
    // Unless word 0 is 1 there are no addends: v stays unset and the loader is not asked for more.
    if (vector == &layer->v && layer->Int(0) != 1) break;
    // Each list is asked for with one value per channel.
    if (!loader->Counted(channels, &values, &count)) {
      Log("Scale Param Err: %d %d \n", count, channels);
      return kBadWeights;
    }
    if (const uint32_t code = loader->Vector(values, vector)) return code;
  }
  return 0;
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  Affine(layer, 1.0f, builder);
  return 0;
}

}  // namespace

const LayerKind kScaleLayer = {.loadError = "rvScale",
                               .planError = "rvSetScaleOutImg_cl",
                               .frontError = "rvScaleInter_cl",
                               .load = Load,
                               .shape = SameShape,
                               .build = Build};

}  // namespace nngpu
