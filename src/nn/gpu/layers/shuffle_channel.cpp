// Deals the channels of each group out in turn: the first of every group, then the second ...
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t groups = layer.Int(0);
  return groups < 1 ? kBadModel : TransposeChannels(layer, groups, layer.in->c / groups, builder);
}

}  // namespace

const LayerKind kShuffleChannelLayer = {
    .planError = "rvSetChnlShuffleOutImg", .frontError = "rvChnlShuffleInter_cl", .shape = SameShape, .build = Build};

}  // namespace nngpu
