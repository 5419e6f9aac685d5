// 1 / (1 + exp(-x)).
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  Arguments a = builder->InOut();
  a.p[0] = 0;  // the first of the kernel's two curves
  builder->Launch(kCurve, a, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kSigmoidLayer = {
    .planError = "rvSetSigmoidOutImg_cl", .frontError = "rvSigmoidInter_cl", .shape = SameShape, .build = Build};

}  // namespace nngpu
