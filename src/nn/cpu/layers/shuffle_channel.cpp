// Deals the channels of each group out in turn: the first of every group, then the second ...
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t groups = layer.Int(0);
  if (groups < 1 || in.c % groups != 0 || !in.SameShape(out)) return Fail(100, "group number error  \n");
  const int64_t each = in.c / groups;
  for (int64_t i = 0; i < groups; ++i)
    for (int64_t j = 0; j < each; ++j)
      CopyValues(in.data + (i * each + j) * in.pitch, in.pitch, out.data + (j * groups + i) * out.pitch);
  return 0;
}

}  // namespace

const LayerKind kShuffleChannelLayer = {.planWord = "ShuffleChannel", .run = Run};

}  // namespace nncpu
