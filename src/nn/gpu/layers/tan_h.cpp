// The hyperbolic tangent.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  Arguments a = builder->InOut();
  a.p[0] = 1;  // the second of the kernel's two curves
  builder->Launch(kCurve, a, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kTanHLayer = {
    .planError = "rvSetTanHOutImg_cl", .frontError = "rvTanHInter_cl", .shape = SameShape, .build = Build};

}  // namespace nngpu
