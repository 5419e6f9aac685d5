// Layers that put values into another order.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

enum Order { kFollowing, kColumnsFirst, kToSpace, kToDepth };

uint32_t Reorder(const Layer& layer, Order order, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  Arguments a;
  a.a = builder->Of(in), a.out = builder->Of(out);
  const int32_t words[] = {order, out.h, out.w, in.h, in.w, in.c};
  std::copy(std::begin(words), std::end(words), a.p);
  builder->Launch(kReorder, a, out.Whole());
  return 0;
}

bool SameSize(const Layer& layer) { return layer.in->Size() == layer.out->Size(); }

uint32_t BuildReshape(const Layer& layer, const Layer*, Builder* builder) {
  return SameSize(layer) ? Reorder(layer, kFollowing, builder) : 0x1100294;
}

// Which widths can be packed is a property of models that exist.
uint32_t BuildFlatten(const Layer& layer, const Layer*, Builder* builder) {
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

bool PermuteShape(const Layer& layer) {
  static constexpr int8_t orders[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
  const int32_t type = layer.Int(0), sizes[] = {layer.in->c, layer.in->h, layer.in->w};
  if (type < 0 || type > 5) return false;
  const int8_t* order = orders[type];
  const Tensor& out = *layer.out;
  return out.c == sizes[order[0]] && out.h == sizes[order[1]] && out.w == sizes[order[2]];
}

uint32_t BuildPermute(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t type = layer.Int(0), from = layer.in->dims, to = layer.out->dims;
  if (type == 3 && ((from == 3 && (to == 3 || to == 1)) || (from == 1 && to == 3)))
    return Reorder(layer, kColumnsFirst, builder);
  Log("permute layer not support: input dim %d, output dim %d, permute type %d \n", from, to, type);
  return 772;
}

uint32_t BuildDepthSpace(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const bool toSpace = layer.Int(0) != 0;
  const Tensor &deep = toSpace ? in : out, &wide = toSpace ? out : in;
  if (wide.h == 2 * deep.h && wide.w == 2 * deep.w && deep.c == 4 * wide.c)
    return Reorder(layer, toSpace ? kToSpace : kToDepth, builder);
  Log("Error: unsupported block size = %d in %s!\n", wide.h / deep.h,
      toSpace ? "rvDepthToSpaceExe" : "rvSpaceToDepthExe");
  return kOutputFailed;
}

// Output channel c * rows + r is input channel r * columns + c.
uint32_t Channels(const Layer& layer, int32_t rows, int32_t columns, Builder* builder) {
  if (rows < 1 || columns < 1 || int64_t{rows} * columns != layer.in->c || !SameShape(layer)) return kBadModel;
  Arguments a;
  a.a = builder->Of(*layer.in), a.out = builder->Of(*layer.out);
  a.p[0] = rows, a.p[1] = columns;
  builder->Launch(kChannels, a, layer.out->Whole());
  return 0;
}

uint32_t BuildTranspose(const Layer& layer, const Layer*, Builder* builder) {
  return Channels(layer, layer.Int(8), layer.Int(11), builder);
}
uint32_t BuildShuffle(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t groups = layer.Int(0);
  return groups < 1 ? kBadModel : Channels(layer, groups, layer.in->c / groups, builder);
}

}  // namespace

const LayerKind kReshapeLayer = {
    .planError = "RV_RESHAPE_LAYER", .frontError = "rvReshapeInter_cl", .build = BuildReshape};
const LayerKind kFlattenLayer = {
    .planError = "rvSetFlattenOutImg_cl", .frontError = "rvFlattenInter_cl", .shape = SameSize, .build = BuildFlatten};
const LayerKind kPermuteLayer = {.planError = "rvSetPermuteOutImg_cl",
                                 .frontError = "rvPermuteInter_cl",
                                 .shape = PermuteShape,
                                 .build = BuildPermute};
const LayerKind kDepthToSpaceLayer = {
    .planError = "RV_DEPTHTOSPACE_LAYER", .frontError = "rvDepthToSpaceInter_cl", .build = BuildDepthSpace};
const LayerKind kTransposeLayer = {.planError = "RV_TRANSPOSE_LAYER",
                                   .frontError = "rvTransposeInter_cl",
                                   .shape = SameShape,
                                   .build = BuildTranspose};
const LayerKind kShuffleChannelLayer = {.planError = "rvSetChnlShuffleOutImg",
                                        .frontError = "rvChnlShuffleInter_cl",
                                        .shape = SameShape,
                                        .build = BuildShuffle};

}  // namespace nngpu
