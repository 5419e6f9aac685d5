// Instance normalisation: (x - mean) / sqrt(variance + eps) of each channel, times a factor, plus an addend.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Load(Layer* layer, WeightLoader* loader) {
  const int32_t channels = layer->in->c;
  if (!loader->Floats(1, &layer->values[0])) return kBadWeights;  // eps
  for (Owned* vector : {&layer->v, &layer->u}) {
    std::vector<float> values;
    int32_t count = 0;
    if (!loader->Counted(-1, &values, &count) || (count != 0 && count != channels)) {
      Log("BN Param Err: %d %d \n", count, channels);
      return kNoMemory;
    }
    if (count == 0) values.assign(static_cast<size_t>(channels), vector == &layer->v ? 0.0f : 1.0f);
    if (const uint32_t code = loader->Vector(values, vector)) return code;
  }
  return 0;
}

// One value per row: means and distances.
int Spares(const Layer& layer, Extent* extents) {
  extents[0] = {layer.in->h, 1, layer.in->c};
  extents[1] = extents[0];
  return 2;
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor& in = *layer.in;
  const auto whole = [&](Object* first, Object* second, Object* out) {
    Arguments a;
    a.a = first, a.b = second, a.out = out;
    a.p[0] = 1, a.p[1] = 2, a.p[2] = in.h, a.p[4] = second != nullptr ? 2 : 1;
    builder->Launch(kWhole, a, a.p[4], 1, in.c);
  };
  Object *means = builder->Spare(0), *distances = builder->Spare(1), *both = builder->Of(*layer.out);
  ReduceRows(in, kMean, nullptr, means, builder);
  whole(means, nullptr, both);  // the output's image is free until the end
  ReduceRows(in, kDistance, both, distances, builder);
  whole(means, distances, both);
  // Its values are copied out of the way before the output is written.
  Arguments copy;
  copy.a = both, copy.out = means, copy.p[3] = 1;
  builder->Launch(kWindow, copy, 2, 1, in.c);
  Arguments a = builder->InOut();
  a.b = means, a.u = layer.u.get(), a.v = layer.v.get();
  a.f[0] = layer.values[0][0];
  builder->Launch(kNormal, a, in.Whole());
  return 0;
}

}  // namespace

const LayerKind kInstanceNormLayer = {.loadError = "rvInstanceNorm",
                                      .planError = "RV_INSTANCENORM_LAYER",
                                      .frontError = "rvInstanceNormInter_cl",
                                      .load = Load,
                                      .shape = SameShape,
                                      .spares = Spares,
                                      .build = Build};

}  // namespace nngpu
