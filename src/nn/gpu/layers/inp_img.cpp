// The first layer: where a picture comes in. forward.cpp says how.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  int32_t form = 0;
  while (builder->net().inputs[static_cast<size_t>(form)].layer != layer.index) ++form;
  builder->Add(Step::kInput).label = form;
  return 0;
}

}  // namespace

const LayerKind kInpImgLayer = {.frontError = "rvInpImgInter_cl", .minInputs = 0, .build = Build};

}  // namespace nngpu
