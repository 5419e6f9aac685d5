// The kinds of layers, and what several of them share. Each kind has a file of its name, which reads the layer's words,
// loads its weights, says what is to be launched, and ends with its row, the LayerKind.
#pragma once

#include <algorithm>

#include "nn/gpu/builder.h"

namespace nngpu {

#define LAYER(name, ...) extern const LayerKind k##name##Layer;
#define CPU_LAYER(...)
#define GPU_LAYER LAYER
#include "nn/model/kinds.inc"

inline bool SameShape(const Layer& layer) { return layer.in->SameShape(*layer.out); }
inline bool SameSize(const Layer& layer) { return layer.in->Size() == layer.out->Size(); }
inline bool SameChannels(const Layer& layer) { return layer.in->c == layer.out->c; }
inline bool AtLeastTwo(const Layer& layer) { return layer.inputs >= 2; }

// The layer's vectors u and v, as far as it has them: factor * u * x + v.
void Affine(const Layer& layer, float factor, Builder* builder);

// The input's values in another order: as they follow each other, all columns of a place first, or 2 x 2 places from
// four channels and back.
enum Order { kFollowing, kColumnsFirst, kToSpace, kToDepth };
uint32_t Reorder(const Layer& layer, Order order, Builder* builder);
// Output channel c * rows + r is input channel r * columns + c.
uint32_t TransposeChannels(const Layer& layer, int32_t rows, int32_t columns, Builder* builder);

// One value for each row of a map: the largest, the mean, or the root mean square distance from its channel's `middle`.
enum RowValue { kLargest, kMean, kDistance };
void ReduceRows(const Tensor& in, RowValue what, Object* middle, Object* out, Builder* builder);

// For a resized map: the input's sizes, and how far an output's step goes there, down and across.
void SetSteps(const Layer& layer, int32_t aligned, Arguments* a);

// Kernels take two maps; more are folded in one by one, through two spare images in turn. step(i, first, second, out):
// the inputs 0 and 1 for i = 1, then the result so far and input i.
int FoldSpares(const Layer& layer, Extent* extents);
template <class Step>
void Fold(const Layer& layer, Builder* builder, Step step) {
  Object* so_far = builder->Of(layer.in[0]);
  for (int32_t i = 1; i < layer.inputs; ++i) {
    Object* out = i == layer.inputs - 1 ? builder->Of(*layer.out) : builder->Spare(1 - i % 2);
    step(i, so_far, builder->Of(layer.in[i]), out);
    so_far = out;
  }
}
// All inputs behind each other along an axis (see nn/model/axes.h).
void Join(const Layer& layer, int axis, Builder* builder);

// A convolution of single taps over two maps behind each other, with its activation or null.
uint32_t BuildConvOfTwo(const Tensor* maps, const Layer& conv, const Layer* activation, Builder* builder);

}  // namespace nngpu
