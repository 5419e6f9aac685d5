// Joins tensors along an axis, or runs along with the convolution behind it.
#include "nn/gpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer* last, Builder* builder) {
  if (last != nullptr) {  // a rectifier and a convolution, perhaps with an activation
    const Layer& conv = *(&layer + 2);
    return BuildConvOfTwo(layer.in, conv, last != &conv ? last : nullptr, builder);
  }
  const int axis = nn::AxisOf(layer.Int(0), layer.in->dims);
  if (axis >= 0 && nn::PartsFit(axis, layer.in, layer.inputs, *layer.out)) return Join(layer, axis, builder), 0;
  Log("Concat iDims or iAxis param err Dim:[%d] AXIS:[%d] \n", layer.in->dims, layer.Int(0));
  return 0x1100284;
}

}  // namespace

const LayerKind kConcatLayer = {.planError = "rvSetConcOutImg",
                                .frontError = "rvConcatInter_cl",
                                .shape = AtLeastTwo,
                                .spares = FoldSpares,
                                .build = Build};

}  // namespace nngpu
