// Layers that make one map of several, or several of one. A kernel takes two maps; more are folded in one by one,
// through two spare images in turn.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

enum Operation { kSum, kDifference, kProduct, kMaximum = 4, kClamp = 6, kWeighted = 7 };

// step(i, first, second, out): the inputs 0 and 1 for i = 1, then the result so far and input i.
template <class Step>
void Fold(const Layer& layer, Builder* builder, Step step) {
  Object* so_far = builder->Of(layer.in[0]);
  for (int32_t i = 1; i < layer.inputs; ++i) {
    Object* out = i == layer.inputs - 1 ? builder->Of(*layer.out) : builder->Spare(1 - i % 2);
    step(i, so_far, builder->Of(layer.in[i]), out);
    so_far = out;
  }
}

int FoldSpares(const Layer& layer, Extent* extents) {
  extents[0] = extents[1] = layer.out->Whole();
  return layer.inputs > 2 ? 2 : 0;
}

uint32_t LoadEltwise(Layer* layer, WeightBlocks* blocks) {
  int32_t count = 0;
  if (!blocks->Counted(-1, &layer->values[0], &count)) return kBadWeights;
  if (layer->Int(0) != kWeighted) return 0;
  if (!blocks->Counted(-1, &layer->values[1], &count)) return kBadWeights;
  const uint32_t code = blocks->Vector(layer->values[0], &layer->u);
  return code != 0 ? code : blocks->Vector(layer->values[1], &layer->v);
}

bool EltwiseShape(const Layer& layer) {
  const bool alone = layer.Int(0) == kClamp || layer.Int(0) == kWeighted;
  // A product may have a map of single values for one of its two inputs.
  const bool single = layer.Int(0) == kProduct && layer.inputs == 2 && layer.in[0].h == 1 && layer.in[0].w == 1;
  return (alone || layer.inputs >= 2) && (layer.in->SameShape(*layer.out) || (single && SameChannels(layer)));
}

uint32_t BuildAlone(const Layer& layer, Builder* builder) {
  Arguments a;
  a.a = builder->Of(*layer.in), a.out = builder->Of(*layer.out);
  a.f[0] = 1.0f, a.f[1] = -kNoLimit, a.f[2] = kNoLimit;
  const std::vector<float>&first = layer.values[0], &second = layer.values[1];
  const size_t channels = static_cast<size_t>(layer.out->c);
  if (layer.Int(0) == kClamp) {
    if (first.size() < 2) return 0x1100104;
    a.f[1] = first[1], a.f[2] = first[0];
  } else {
    if (first.size() < channels || second.size() < channels) return 0x1100104;
    a.u = layer.u.get(), a.v = layer.v.get();
    a.p[1] = a.p[2] = 1;
  }
  builder->Launch(kAffine, a, layer.out->Whole());
  return 0;
}

bool Single(const Tensor& t) { return t.h == 1 && t.w == 1; }

uint32_t BuildEltwise(const Layer& layer, const Layer* activation, Builder* builder) {
  const int32_t operation = layer.Int(0);
  if (operation == kClamp || operation == kWeighted) return BuildAlone(layer, builder);
  if (operation < kSum || operation > kMaximum || operation == 3) return 0x1100104;
  const std::vector<float>& weights = layer.values[0];
  const bool weighted = operation == kSum && !weights.empty();  // the others have no use for them
  if (weighted && weights.size() != static_cast<size_t>(layer.inputs)) return 0x1100104;
  bool single = false, turned = false;
  if (operation == kProduct && layer.inputs == 2) {
    const Tensor &x = layer.in[0], &y = layer.in[1];
    turned = Single(x) && y.h != 1 && y.w != 1;
    single = turned || (Single(y) && x.h != 1 && x.w != 1);
    if (!single && (x.h == 1 || x.w == 1 || y.h == 1 || y.w == 1))
      return Fail(kNullArgument, "EltwiseProd doesn't support this INPUT SIZE!!!\n");
  }
  for (int32_t i = 0; i < layer.inputs; ++i)
    if (!layer.in[i].SameShape(*layer.out) && !(single && Single(layer.in[i]) && layer.in[i].c == layer.out->c))
      return 0x1100104;
  Fold(layer, builder, [&](int32_t i, Object* first, Object* second, Object* out) {
    Arguments a;
    a.a = turned ? second : first, a.b = turned ? first : second, a.out = out;
    a.p[0] = operation, a.p[1] = single, a.p[2] = activation != nullptr;
    a.f[0] = weighted && i == 1 ? weights[0] : 1.0f;
    a.f[1] = weighted ? weights[static_cast<size_t>(i)] : 1.0f;
    if (activation != nullptr) a.v = activation->v.get(), a.f[2] = activation->Int(0) == 3 ? 6.0f : kNoLimit;
    builder->Launch(kCombine, a, layer.out->Whole());
  });
  return 0;
}

bool AtLeastTwo(const Layer& layer) { return layer.inputs >= 2; }

// The axis as 0 channels, 1 rows, 2 columns; -1 when the word does not fit the tensor.
int Axis(int32_t word, const Tensor& tensor) {
  if (tensor.dims < 1 || tensor.dims > 3) return -1;
  const int64_t axis = int64_t{word} - 256 * tensor.dims;
  return axis >= 0 && axis < tensor.dims ? static_cast<int>(axis) + 3 - tensor.dims : -1;
}

int32_t& Along(int axis, Extent* extent) {
  return axis == 0 ? extent->slices : axis == 1 ? extent->rows : extent->columns;
}

// Whether the parts, behind each other, are the whole.
bool PartsFit(int axis, const Tensor* parts, int32_t count, const Tensor& whole) {
  int64_t sum = 0;
  for (int32_t i = 0; i < count; ++i) {
    Extent part = parts[i].Whole(), all = whole.Whole();
    sum += Along(axis, &part);
    Along(axis, &part) = Along(axis, &all);
    if (part.columns != all.columns || part.rows != all.rows || part.slices != all.slices) return false;
  }
  Extent all = whole.Whole();
  return sum == Along(axis, &all);
}

uint32_t Join(const Layer& layer, int axis, Builder* builder) {
  Extent joined = layer.in[0].Whole();
  Fold(layer, builder, [&](int32_t i, Object* first, Object* second, Object* out) {
    Arguments a;
    a.a = first, a.b = second, a.out = out;
    a.p[0] = axis, a.p[1] = Along(axis, &joined);
    Extent next = layer.in[i].Whole();
    Along(axis, &joined) += Along(axis, &next);
    builder->Launch(kJoin, a, joined);
  });
  return 0;
}

uint32_t BuildConcat(const Layer& layer, const Layer* last, Builder* builder) {
  if (last != nullptr) {  // a rectifier and a convolution, perhaps with an activation
    const Layer& conv = *(&layer + 2);
    return BuildConvOfTwo(layer.in, conv, last != &conv ? last : nullptr, builder);
  }
  const int axis = Axis(layer.Int(0), *layer.in);
  if (axis >= 0 && PartsFit(axis, layer.in, layer.inputs, *layer.out)) return Join(layer, axis, builder);
  Log("Concat iDims or iAxis param err Dim:[%d] AXIS:[%d] \n", layer.in->dims, layer.Int(0));
  return 0x1100284;
}

uint32_t BuildStack(const Layer& layer, const Layer*, Builder* builder) {
  return PartsFit(0, layer.in, layer.inputs, *layer.out) ? Join(layer, 0, builder) : 0x1100284;
}

uint32_t BuildSlice(const Layer& layer, const Layer*, Builder* builder) {
  const int axis = Axis(layer.Int(0), *layer.in);
  if (layer.outputs < 2) return 0x1100294;
  if (axis < 0 || !PartsFit(axis, layer.out, layer.outputs, *layer.in))
    return Fail(0x1100294, "Slice iDims or iAxis param err \n");
  int32_t first = 0;
  for (int32_t i = 0; i < layer.outputs; ++i) {
    Extent part = layer.out[i].Whole();
    Arguments a;
    a.a = builder->Of(*layer.in), a.out = builder->Of(layer.out[i]);
    a.p[0] = axis == 2 ? first : 0, a.p[1] = axis == 1 ? first : 0, a.p[2] = axis == 0 ? first : 0, a.p[3] = 1;
    builder->Launch(kWindow, a, part);
    first += Along(axis, &part);
  }
  return 0;
}

}  // namespace

const LayerKind kEltwiseLayer = {.loadError = "rvEltwise",
                                 .planError = "rvSetEltOutImg_cl",
                                 .frontError = "rvEltwiseInter_cl",
                                 .load = LoadEltwise,
                                 .shape = EltwiseShape,
                                 .spares = FoldSpares,
                                 .build = BuildEltwise};
const LayerKind kConcatLayer = {.planError = "rvSetConcOutImg",
                                .frontError = "rvConcatInter_cl",
                                .shape = AtLeastTwo,
                                .spares = FoldSpares,
                                .build = BuildConcat};
const LayerKind kStackLayer = {.planError = "rvSetStackOutImg",
                               .frontError = "rvStackInter_cl",
                               .shape = AtLeastTwo,
                               .spares = FoldSpares,
                               .build = BuildStack};
const LayerKind kSliceLayer = {.frontError = "rvSliceInter_cl", .build = BuildSlice};

}  // namespace nngpu
