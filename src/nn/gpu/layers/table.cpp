/*
 * Links layer kinds of the model to the records of functions and error names that carry them out
 * on the GPU. The table is built at compile time from the records' addresses alone, so it does not
 * depend on the order in which those records are initialised. The pointer at the end gives access
 * to it.
 */
#include "nn/gpu/layers/layers.h"

namespace nngpu {

namespace {

constexpr std::array<const LayerKind*, nn::kKinds> kTable = nn::ByKind<const LayerKind*>({
    {nn::kBn, &kBnLayer},
    {nn::kConv, &kConvLayer},
    {nn::kDropOut, &kDropOutLayer},
    {nn::kEltwise, &kEltwiseLayer},
    {nn::kFc, &kFcLayer},
    {nn::kLrn, &kLrnLayer},
    {nn::kPooling, &kPoolingLayer},
    {nn::kRelu, &kReluLayer},
    {nn::kSoftmax, &kSoftmaxLayer},
    {nn::kDeconv, &kDeconvLayer},
    {nn::kInpImg, &kInpImgLayer},
    {nn::kConcat, &kConcatLayer},
    {nn::kScale, &kScaleLayer},
    {nn::kSigmoid, &kSigmoidLayer},
    {nn::kUpSample, &kUpSampleLayer},
    {nn::kSlice, &kSliceLayer},
    {nn::kFlatten, &kFlattenLayer},
    {nn::kDetectionOutput, &kDetectionOutputLayer},
    {nn::kReshape, &kReshapeLayer},
    {nn::kIntegral, &kIntegralLayer},
    {nn::kPriorBox, &kPriorBoxLayer},
    {nn::kShuffleChannel, &kShuffleChannelLayer},
    {nn::kUnpooling, &kUnpoolingLayer},
    {nn::kPermute, &kPermuteLayer},
    {nn::kResizeBilinear, &kResizeBilinearLayer},
    {nn::kStack, &kStackLayer},
    {nn::kTranspose, &kTransposeLayer},
    {nn::kInstanceNorm, &kInstanceNormLayer},
    {nn::kDepthToSpace, &kDepthToSpaceLayer},
    {nn::kTanH, &kTanHLayer},
    {nn::kResizeNearest, &kResizeNearestLayer},
});

}  // namespace

// The pointer carries no length: an index must stay below nn::kKinds.
const LayerKind* const* const kLayerKinds = kTable.data();

}  // namespace nngpu
