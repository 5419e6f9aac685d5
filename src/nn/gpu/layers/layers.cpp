#include "nn/gpu/layers/layers.h"

#include "nn/model/axes.h"

namespace nngpu {
namespace {

constexpr std::array<const LayerKind*, nn::kKinds> kTable = nn::ByKind<const LayerKind*>({
#define LAYER(name, ...) {nn::k##name, &k##name##Layer},
#define CPU_LAYER(...)
#define GPU_LAYER LAYER
#include "nn/model/kinds.inc"
});

}  // namespace

const LayerKind* const* const kLayerKinds = kTable.data();

void Affine(const Layer& layer, float factor, Builder* builder) {
  Arguments a = builder->InOut();
  a.u = layer.u.get(), a.v = layer.v.get();
  a.p[0] = layer.in->dims == 1, a.p[1] = layer.u != nullptr, a.p[2] = layer.v != nullptr;
  a.f[0] = factor, a.f[1] = -kNoLimit, a.f[2] = kNoLimit;
  builder->Launch(kAffine, a, layer.out->Whole());
}

uint32_t Reorder(const Layer& layer, Order order, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  Arguments a = builder->InOut();
  const int32_t words[] = {order, out.h, out.w, in.h, in.w, in.c};
  std::copy(std::begin(words), std::end(words), a.p);
  builder->Launch(kReorder, a, out.Whole());
  return 0;
}

uint32_t TransposeChannels(const Layer& layer, int32_t rows, int32_t columns, Builder* builder) {
  if (rows < 1 || columns < 1 || int64_t{rows} * columns != layer.in->c || !SameShape(layer)) return kBadModel;
  Arguments a = builder->InOut();
  a.p[0] = rows, a.p[1] = columns;
  builder->Launch(kChannels, a, layer.out->Whole());
  return 0;
}

void ReduceRows(const Tensor& in, RowValue what, Object* middle, Object* out, Builder* builder) {
  Arguments a;
  a.a = builder->Of(in), a.b = middle, a.out = out;
  a.p[0] = what, a.p[1] = in.h, a.p[2] = in.w;
  builder->Launch(kRows, a, in.h, 1, in.c);
}

void SetSteps(const Layer& layer, int32_t aligned, Arguments* a) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const auto step = [=](int32_t from, int32_t to) {  // an output of one row or column has no corner to align
    return to == aligned ? 0.0f : static_cast<float>(from - aligned) / static_cast<float>(to - aligned);
  };
  a->p[0] = in.h, a->p[1] = in.w;
  a->f[0] = step(in.h, out.h), a->f[1] = step(in.w, out.w);
}

int FoldSpares(const Layer& layer, Extent* extents) {
  extents[0] = extents[1] = layer.out->Whole();
  return layer.inputs > 2 ? 2 : 0;
}

void Join(const Layer& layer, int axis, Builder* builder) {
  Extent joined = layer.in[0].Whole();
  int32_t& length = axis == 0 ? joined.slices : axis == 1 ? joined.rows : joined.columns;
  Fold(layer, builder, [&](int32_t i, Object* first, Object* second, Object* out) {
    Arguments a;
    a.a = first, a.b = second, a.out = out;
    a.p[0] = axis, a.p[1] = length;
    length += nn::SizeAlong(axis, layer.in[i]);
    builder->Launch(kJoin, a, joined);
  });
}

}  // namespace nngpu
