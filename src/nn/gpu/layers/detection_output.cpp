// The end of a detector: moves the boxes of PriorBox onto the faces, on the processor. forward.cpp says how.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

bool Shape(const Layer& layer) { return layer.out->w == 6 && layer.out->c == 1; }

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &offsets = layer.in[0], &scores = layer.in[1], &priors = layer.in[2];
  const float overlap = layer.Real(1), confidence = layer.Real(4);
  const auto inside = [](float value) { return value > 0.0f && value < 1.0f; };
  const int64_t count = priors.w / 4, classes = layer.Int(0);
  if (!inside(overlap) || !inside(confidence)) {
    Log("Error: fNmsThreshold:%f and fConfidenceThreshold:%f.\n", static_cast<double>(overlap),
        static_cast<double>(confidence));
    return 835;
  }
  if (classes < 1 || priors.c != 1 || priors.h < 2 || offsets.c != 1 || offsets.Size() < 4 * count || scores.c != 1 ||
      scores.Size() / classes < count)
    return 835;
  builder->Add(Step::kDetections);
  return 0;
}

}  // namespace

const LayerKind kDetectionOutputLayer = {.planError = "rvSetDetectionOutputOutImg_cl",
                                         .frontError = "rvDetectionOutput_c",
                                         .minInputs = 3,
                                         .shape = Shape,
                                         .build = Build};

}  // namespace nngpu
