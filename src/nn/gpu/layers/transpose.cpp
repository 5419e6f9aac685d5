// Takes the channels for a table of rows and columns and turns it.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  return TransposeChannels(layer, layer.Int(8), layer.Int(11), builder);
}

}  // namespace

const LayerKind kTransposeLayer = {
    .planError = "RV_TRANSPOSE_LAYER", .frontError = "rvTransposeInter_cl", .shape = SameShape, .build = Build};

}  // namespace nngpu
