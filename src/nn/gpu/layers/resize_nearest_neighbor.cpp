// Resizes maps, repeating values or leaving some out.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  // A word other than 1 counts as unaligned; none is refused.
  const int32_t aligned = layer.Int(0) == 1 ? 1 : 0;
  Arguments a = builder->InOut();
  SetSteps(layer, aligned, &a);
  // The half goes with aligned steps alone, so it must follow the same flag as SetSteps.
  // Unaligned, 4 to 8 has step 0.5 and no half.
  a.f[2] = aligned == 1 ? 0.5f : 0.0f;
  builder->Launch(kNearest, a, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kResizeNearestNeighborLayer = {.planError = "rvSetResizeNearestOutImg_cl",
                                               .frontError = "rvResizeNearestNeighborInter_cl",
                                               .shape = SameChannels,
                                               .build = Build};

}  // namespace nngpu
