#include "nn/gpu/layers/layers.h"

namespace nngpu {

const LayerKind* const kLayerKinds[nn::kKinds] = {
    &kBnLayer, &kConvLayer, &kDropOutLayer, &kEltwiseLayer, &kFcLayer, &kLrnLayer, &kPoolLayer, &kReluLayer,
    &kSoftMaxLayer, &kDeConvLayer, &kInpImgLayer, &kConcatLayer, &kScaleLayer, nullptr, &kSigmoidLayer, nullptr,
    &kUpSampleLayer, &kSliceLayer, nullptr, &kFlattenLayer, &kDetectionOutputLayer, &kReshapeLayer, &kIntegralLayer,
    &kPriorBoxLayer, &kChnlShuffleLayer, &kUnpoolingLayer, &kPermuteLayer, &kResizeBilinearLayer, nullptr, &kStackLayer,
    &kTransposeLayer, nullptr, &kInstanceNormLayer, &kDepthToSpaceLayer, &kTanHLayer, nullptr, &kResizeNearestLayer,
};

}  // namespace nngpu
