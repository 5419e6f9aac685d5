// Reads a map as a vector.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

// Which widths can be packed is a property of models that exist.
uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor& in = *layer.in;
  const int32_t first = layer.Int(0), last = layer.Int(1), spare = Parts(in.w, 4) * 4 - in.w;
  const bool whole = first == 0 && last == 2, single = first == 1 && last == 2 && in.h == 1 && in.w == 1;
  if (!whole && !single) {
    Log("flatten layer not support: input dim %d, output dim %d, start axis %d, end axis %d \n", in.dims,
        layer.out->dims, first, last);
    return 804;
  }
  const bool packs = spare == 0 || spare == 2 || (spare == 3 && in.w >= 2) || (spare == 1 && in.w >= 7) ||
                     (in.w == 1 && in.h % 2 == 0);
  if (whole && !packs) {
    Log("flatten not support such size: WP %d,W %d,H %d,C %d\n", in.w + spare, in.w, in.h, in.c);
    return 0x1100324;
  }
  return Reorder(layer, kFollowing, builder);
}

}  // namespace

const LayerKind kFlattenLayer = {
    .planError = "rvSetFlattenOutImg_cl", .frontError = "rvFlattenInter_cl", .shape = SameSize, .build = Build};

}  // namespace nngpu
