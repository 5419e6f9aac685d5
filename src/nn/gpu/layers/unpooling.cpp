// Puts each value back to where the largest one of its square stood; the others become 0.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = layer.in[0], &other = layer.in[1], &out = *layer.out;
  for (int i = 0; i < 4; ++i) {
    if (layer.Int(i) == 2) continue;
    Log("Unpooling kernel:%d %d, stride: %d %d not support!\n", layer.Int(0), layer.Int(1), layer.Int(2), layer.Int(3));
    return 0x1100025;
  }
  if (!other.SameShape(out) || out.c != in.c || out.h != 2 * in.h || out.w != 2 * in.w) return 0x1100024;
  Arguments a;
  a.a = builder->Of(in), a.b = builder->Of(other), a.out = builder->Of(out);
  builder->Launch(kUnpool, a, out.Whole());
  return 0;
}

}  // namespace

const LayerKind kUnpoolingLayer = {.frontError = "rvUnpoolingInter_cl", .minInputs = 2, .build = Build};

}  // namespace nngpu
