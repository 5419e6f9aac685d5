#include "nn/cpu/layers/layers.h"

namespace nncpu {

const LayerKind* const kLayerKinds[nn::kKinds] = {
    &kBnLayer,
    &kConvLayer,
    &kDropOutLayer,
    &kEltwiseLayer,
    &kFcLayer,
    &kLrnLayer,
    &kPoolingLayer,
    &kReluLayer,
    &kSoftmaxLayer,
    &kDeconvLayer,
    &kInpImgLayer,
    &kConcatLayer,
    &kScaleLayer,
    &kRoiPoolLayer,
    &kSigmoidLayer,
    nullptr,
    &kUpSampleLayer,
    &kSliceLayer,
    &kNormalizeLayer,
    &kFlattenLayer,
    &kDetectionOutputLayer,
    &kReshapeLayer,
    nullptr,
    &kPriorBoxLayer,
    &kShuffleChannelLayer,
    nullptr,
    &kPermuteLayer,
    &kResizeBilinearLayer,
    &kProposalLayer,
};

void NoteOddWeights(int32_t flag, const WeightLoader& loader) {
  if (!loader.Measuring()) Log(flag == 0x01306B47 ? "half-precision weight data \n" : "quantized weight data \n");
}

}  // namespace nncpu
