// Doubles maps: every value is repeated, times a factor of its channel.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Load(Layer* layer, WeightLoader* loader) {
  std::vector<float> factors;
  int32_t count = 0;
  if (!loader->Counted(std::max(layer->Int(1), 0), &factors, &count)) {
    Log("NET INIT LOADMODEL ERROR: %d,%d\n", count, layer->Int(1));
    return kBadWeights;
  }
  return factors.empty() ? 0 : loader->Vector(factors, &layer->u);
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t scale = layer.Int(0);
  if (layer.Int(1) < 1) return Fail(0x1100312, "iVectLenth: %d \n", layer.Int(1));
  if (in.w * scale != out.w || in.h * scale != out.h) {
    Log("output size is not match inpW:%d inpH:%d strideW:%d strideH:%d outW:%d outH:%d  \n", in.w, in.h, layer.Int(0),
        layer.Int(0), out.w, out.h);
    return 0x1100312;
  }
  if (scale != 2) {
    Log("Upsample stride param err , maybe RAVEL don't support  stideW = %d strideH = %d \n", layer.Int(0),
        layer.Int(0));
    return 0x1100314;
  }
  Arguments a = builder->InOut();
  a.u = layer.u.get();
  a.p[0] = layer.Int(1);
  builder->Launch(kUpSample, a, out.Whole());
  return 0;
}

}  // namespace

const LayerKind kUpSampleLayer = {.loadError = "rvUpSample",
                                  .planError = "rvSetUpSampleOutImg_cl",
                                  .frontError = "rvUpSampleLayerInter_cl",
                                  .load = Load,
                                  .shape = SameChannels,
                                  .build = Build};

}  // namespace nngpu
