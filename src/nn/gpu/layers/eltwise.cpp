// Sum, difference, product and maximum of maps, value by value; and limits, or factors and addends, of one map.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

enum Operation { kSum, kDifference, kProduct, kMaximum = 4, kClamp = 6, kWeighted = 7 };

uint32_t Load(Layer* layer, WeightLoader* loader) {
  int32_t count = 0;
  if (!loader->Counted(-1, &layer->values[0], &count)) return kBadWeights;
  if (layer->Int(0) != kWeighted) return 0;
  if (!loader->Counted(-1, &layer->values[1], &count)) return kBadWeights;
  const uint32_t code = loader->Vector(layer->values[0], &layer->u);
  return code != 0 ? code : loader->Vector(layer->values[1], &layer->v);
}

bool Shape(const Layer& layer) {
  const bool alone = layer.Int(0) == kClamp || layer.Int(0) == kWeighted;
  // A product may have a map of single values for one of its two inputs.
  const bool single = layer.Int(0) == kProduct && layer.inputs == 2 && layer.in[0].h == 1 && layer.in[0].w == 1;
  return (alone || layer.inputs >= 2) && (layer.in->SameShape(*layer.out) || (single && SameChannels(layer)));
}

uint32_t BuildAlone(const Layer& layer, Builder* builder) {
  Arguments a = builder->InOut();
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

uint32_t Build(const Layer& layer, const Layer* activation, Builder* builder) {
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

}  // namespace

const LayerKind kEltwiseLayer = {.loadError = "rvEltwise",
                                 .planError = "rvSetEltOutImg_cl",
                                 .frontError = "rvEltwiseInter_cl",
                                 .load = Load,
                                 .shape = Shape,
                                 .spares = FoldSpares,
                                 .build = Build};

}  // namespace nngpu
