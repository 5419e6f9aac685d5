// Joins maps along their channels.
#include "nn/gpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  // Here the inputs are the parts and the output the whole, the reverse of a slice. Axis 0 is the
  // channels, and the sizes must fit before Join starts.
  if (!nn::PartsFit(0, layer.in, layer.inputs, *layer.out)) return 0x1100284;
  return Join(layer, 0, builder), 0;
}

}  // namespace

const LayerKind kStackLayer = {.planError = "rvSetStackOutImg",
                               .frontError = "rvStackInter_cl",
                               .shape = AtLeastTwo,
                               .spares = FoldSpares,
                               .build = Build};

}  // namespace nngpu
