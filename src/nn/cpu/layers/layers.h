// The kinds of layers, and what several of them share. Each kind has a file of its name, which reads the layer's words,
// loads its weights, runs it, and ends with its row, the LayerKind.
#pragma once

#include "nn/cpu/net.h"

namespace nncpu {

#define LAYER(name, ...) extern const LayerKind k##name##Layer;
#define CPU_LAYER LAYER
#define GPU_LAYER(...)
#include "nn/model/kinds.inc"

// No kernel side, stride, dilation or pad is as large; products of a few of them stay numbers.
constexpr int64_t kMostSide = 1 << 20;

// The channels that a vector of factors speaks of: a vector's values, a map's planes.
inline int64_t Channels(const Tensor& tensor) { return tensor.dims == 1 ? tensor.w : tensor.c; }

// Blocks of half-precision or quantised weights are passed over; their layers then fail when they run.
void NoteOddWeights(int32_t flag, const WeightLoader& loader);

// Factors and addends of a vector stand one a value, of anything else one a plane. The addends may be null.
void Affine(const Tensor& in, const Tensor& out, const Values& factors, const float* addends);

void CopyValues(const float* from, int64_t count, float* to);
// Values keep their order; only the gaps between planes change.
void Repack(const Tensor& in, const Tensor& out);

// Parts that make a whole along an axis (see nn/model/axes.h), copied into it or out of it.
bool PartsFit(int axis, const Tensor* parts, int32_t count, const Tensor& whole);
enum class Move { kJoin, kCut };
void MoveParts(int axis, const Tensor* parts, int32_t count, const Tensor& whole, Move move);

}  // namespace nncpu
