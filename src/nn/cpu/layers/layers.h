// One row per kind. Each file here reads its layer's words, loads its weights and runs it.
#pragma once

#include "nn/cpu/net.h"

namespace nncpu {

extern const LayerKind kBnLayer, kConvLayer, kDropOutLayer, kEltwiseLayer, kFcLayer, kLrnLayer, kPoolingLayer,
    kReluLayer, kSoftmaxLayer, kDeconvLayer, kInpImgLayer, kConcatLayer, kScaleLayer, kRoiPoolLayer, kSigmoidLayer,
    kUpSampleLayer, kSliceLayer, kNormalizeLayer, kFlattenLayer, kDetectionOutputLayer, kReshapeLayer, kPriorBoxLayer,
    kShuffleChannelLayer, kPermuteLayer, kResizeBilinearLayer, kProposalLayer;

// No kernel side, stride, dilation or pad is as large; products of a few of them stay numbers.
constexpr int64_t kMostSide = 1 << 20;

// The channels that a vector of factors speaks of: a vector's values, a map's planes.
inline int64_t Channels(const Tensor& tensor) { return tensor.dims == 1 ? tensor.w : tensor.c; }

// Blocks of half-precision or quantised weights are passed over; their layers then fail when they run.
void NoteOddWeights(int32_t flag, const WeightLoader& loader);

}  // namespace nncpu
