// Multiplies all values by one factor.
#include "nn/gpu/device/half.h"
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  if (!SameShape(layer)) return kNoImage;
  Affine(layer, RoundToHalf(layer.Real(0)), builder);
  return 0;
}

}  // namespace

const LayerKind kDropOutLayer = {.frontError = "rvDropOutInter_cl", .build = Build};

}  // namespace nngpu
