#include "nn/cpu/layers/layers.h"

namespace nncpu {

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
    {nn::kRoiPool, &kRoiPoolLayer},
    {nn::kSigmoid, &kSigmoidLayer},
    {nn::kUpSample, &kUpSampleLayer},
    {nn::kSlice, &kSliceLayer},
    {nn::kNormalize, &kNormalizeLayer},
    {nn::kFlatten, &kFlattenLayer},
    {nn::kDetectionOutput, &kDetectionOutputLayer},
    {nn::kReshape, &kReshapeLayer},
    {nn::kPriorBox, &kPriorBoxLayer},
    {nn::kShuffleChannel, &kShuffleChannelLayer},
    {nn::kPermute, &kPermuteLayer},
    {nn::kResizeBilinear, &kResizeBilinearLayer},
    {nn::kProposal, &kProposalLayer},
});

}  // namespace

const LayerKind* const* const kLayerKinds = kTable.data();

void NoteOddWeights(int32_t flag, const WeightLoader& loader) {
  if (!loader.Measuring()) Log(flag == 0x01306B47 ? "half-precision weight data \n" : "quantized weight data \n");
}

}  // namespace nncpu
