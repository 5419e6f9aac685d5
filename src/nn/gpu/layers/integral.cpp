// The mean and the largest value of each channel.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

bool Shape(const Layer& layer) { return layer.out->w == 2 * layer.in->c && layer.out->c == 1 && layer.out->h == 1; }

int Spares(const Layer& layer, Extent* extents) {
  extents[0] = extents[1] = {layer.in->h, 1, layer.in->c};
  return 2;
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor& in = *layer.in;
  ReduceRows(in, kMean, nullptr, builder->Spare(0), builder);
  ReduceRows(in, kLargest, nullptr, builder->Spare(1), builder);
  Arguments whole;
  whole.a = builder->Spare(0), whole.b = builder->Spare(1), whole.out = builder->Of(*layer.out);
  whole.p[0] = 1, whole.p[2] = in.h, whole.p[3] = 1, whole.p[4] = 2, whole.p[5] = in.c;
  builder->Launch(kWhole, whole, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kIntegralLayer = {.planError = "rvSetIntegralOutImg_cl",
                                  .frontError = "rvIntegralInter_cl",
                                  .shape = Shape,
                                  .spares = Spares,
                                  .build = Build};

}  // namespace nngpu
