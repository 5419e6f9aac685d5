// Gives the same values, in the same order, another shape.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  return SameSize(layer) ? Reorder(layer, kFollowing, builder) : 0x1100294;
}

}  // namespace

const LayerKind kReshapeLayer = {.planError = "RV_RESHAPE_LAYER", .frontError = "rvReshapeInter_cl", .build = Build};

}  // namespace nngpu
