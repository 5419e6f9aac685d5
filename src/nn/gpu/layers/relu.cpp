// The rectifiers: plain, with a slope below zero, and limited to 6.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

// Types: 0 plain, 1 one slope, 2 one slope per channel, 3 limited to 6.
uint32_t Load(Layer* layer, WeightLoader* loader) {
  const int32_t type = layer->Int(0), count = layer->Int(1), channels = layer->in->Channels();
  // Types 0, 1 and 3 store exactly one value, type 2 one per channel; other pairings are refused
  // before a slope is read.
  const bool one = count == 1 && (type == 0 || type == 1 || type == 3), each = type == 2 && count == channels;
  std::vector<float> slopes;
  if ((!one && !each) || !loader->Floats(count, &slopes)) {
    Log("NET INIT LOADMODEL ERROR! TYPE : %d SlopeLen : %d iInpChnl : %d\n", type, count, channels);
    return kBadWeights;
  }
  // The vector handed on has one slope per channel for every type. Type 1 with slope 0.1 and 3
  // channels becomes 0.1, 0.1, 0.1; for types 0 and 3 the stored value is read but replaced by 0.
  if (one) slopes.assign(static_cast<size_t>(channels), type == 1 ? slopes[0] : 0.0f);
  return loader->Vector(slopes, &layer->v);
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  Arguments a = builder->InOut();
  a.u = layer.v.get();
  a.p[0] = layer.in->dims == 1;
  // Slopes and limit together let one kernel cover the four types.
  a.f[0] = layer.Int(0) == 3 ? 6.0f : kNoLimit;
  builder->Launch(kRelu, a, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kReluLayer = {.loadError = "rvRelu",
                              .planError = "rvSetReluOutImg_cl",
                              .frontError = "rvReluLayerInter_cl",
                              .load = Load,
                              .shape = SameShape,
                              .build = Build};

}  // namespace nngpu
