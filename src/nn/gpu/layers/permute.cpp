// Swaps the axes of a map. Only one order has a program: channels last.
#include "nn/gpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nngpu {
namespace {

bool Shape(const Layer& layer) { return nn::IsPermuted(layer.Int(0), *layer.in, *layer.out); }

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t type = layer.Int(0), from = layer.in->dims, to = layer.out->dims;
  if (type == 3 && ((from == 3 && (to == 3 || to == 1)) || (from == 1 && to == 3)))
    return Reorder(layer, kColumnsFirst, builder);
  Log("permute layer not support: input dim %d, output dim %d, permute type %d \n", from, to, type);
  return 772;
}

}  // namespace

const LayerKind kPermuteLayer = {
    .planError = "rvSetPermuteOutImg_cl", .frontError = "rvPermuteInter_cl", .shape = Shape, .build = Build};

}  // namespace nngpu
