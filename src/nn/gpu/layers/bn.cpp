// Batch normalisation: a factor and an addend for each channel.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

// The addends come first here.
uint32_t Load(Layer* layer, WeightLoader* loader) {
  std::vector<float> addends, factors;
  int32_t count = 0;
  const int32_t channels = layer->in->Channels();
  if (!loader->Counted(channels, &addends, &count)) {
    Log("BN Param Err: %d %d \n", count, channels);
    return kNoMemory;
  }
  if (!loader->Counted(-1, &factors, &count)) return kBadWeights;
  const uint32_t code = loader->Vector(addends, &layer->v);
  layer->values[0] = factors;
  return code != 0 ? code : loader->Vector(factors, &layer->u);
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t channels = layer.in->Channels(), factors = static_cast<int32_t>(layer.values[0].size());
  if (factors != channels) return Fail(0x1100064, "%d %d %d \n", channels, factors, channels);
  Affine(layer, 1.0f, builder);
  return 0;
}

}  // namespace

const LayerKind kBNLayer = {.loadError = "rvBN",
                            .planError = "rvSetBNOutImg_cl",
                            .frontError = "rvBatchNormInter_cl",
                            .load = Load,
                            .shape = SameShape,
                            .build = Build};

}  // namespace nngpu
