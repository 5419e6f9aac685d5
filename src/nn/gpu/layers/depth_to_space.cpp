// Deals four channels out to squares of four places, or back.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const bool toSpace = layer.Int(0) != 0;
  const Tensor &deep = toSpace ? in : out, &wide = toSpace ? out : in;
  if (wide.h == 2 * deep.h && wide.w == 2 * deep.w && deep.c == 4 * wide.c)
    return Reorder(layer, toSpace ? kToSpace : kToDepth, builder);
  Log("Error: unsupported block size = %d in %s!\n", wide.h / deep.h,
      toSpace ? "rvDepthToSpaceExe" : "rvSpaceToDepthExe");
  return kOutputFailed;
}

}  // namespace

const LayerKind kDepthToSpaceLayer = {
    .planError = "RV_DEPTHTOSPACE_LAYER", .frontError = "rvDepthToSpaceInter_cl", .build = Build};

}  // namespace nngpu
