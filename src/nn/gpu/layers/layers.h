// One row per kind of layer.
#pragma once

#include <algorithm>

#include "nn/gpu/builder.h"

namespace nngpu {

extern const LayerKind kBnLayer, kConvLayer, kDropOutLayer, kEltwiseLayer, kFcLayer, kLrnLayer, kPoolingLayer,
    kReluLayer, kSoftmaxLayer, kDeconvLayer, kInpImgLayer, kConcatLayer, kScaleLayer, kSigmoidLayer, kUpSampleLayer,
    kSliceLayer, kFlattenLayer, kDetectionOutputLayer, kReshapeLayer, kIntegralLayer, kPriorBoxLayer,
    kShuffleChannelLayer, kUnpoolingLayer, kPermuteLayer, kResizeBilinearLayer, kStackLayer, kTransposeLayer,
    kInstanceNormLayer, kDepthToSpaceLayer, kTanHLayer, kResizeNearestLayer;

// A convolution of single taps over two maps behind each other, with its activation or null.
uint32_t BuildConvOfTwo(const Tensor* maps, const Layer& conv, const Layer* activation, Builder* builder);

inline bool SameShape(const Layer& layer) { return layer.in->SameShape(*layer.out); }
inline bool SameChannels(const Layer& layer) { return layer.in->c == layer.out->c; }

}  // namespace nngpu
