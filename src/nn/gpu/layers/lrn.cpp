// Local response normalisation: divides each value by a power of the energy around it, over neighbouring channels or
// over a square of its own.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t size = layer.Int(0), region = layer.Int(3);
  if (region != 0 && size != 3 && size != 5 && size != 7) return Fail(0, "Para Err\n");  // writes nothing
  if (size < 1 || size > 4096) return kBadModel;
  Arguments a = builder->InOut();
  a.p[0] = region != 0, a.p[1] = size, a.p[2] = layer.in->c, a.p[3] = layer.in->h, a.p[4] = layer.in->w;
  a.f[0] = layer.Real(1), a.f[1] = layer.Real(2);
  builder->Launch(kResponse, a, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kLrnLayer = {
    .planError = "rvSetLRNOutImg_cl", .frontError = "rvLrnInter_cl", .shape = SameShape, .build = Build};

}  // namespace nngpu
