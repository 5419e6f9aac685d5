// The end of a detector: moves the boxes of PriorBox onto the faces and drops what overlaps.
#include "nn/cpu/layers/layers.h"
#include "nn/model/detections.h"

namespace nncpu {
namespace {

nn::DetectionForm FormOf(const Layer& layer) {
  return {layer.Int(0), layer.Int(1), layer.Real(2), layer.Int(3), layer.Int(4), layer.Real(5), 0};
}

// Offsets, scores and priors must speak of the same boxes.
bool Agree(const Layer& layer) {
  const Tensor &offsets = layer.in[0], &scores = layer.in[1], &priors = layer.in[2], &out = *layer.out;
  const int64_t count = priors.w / 4;
  const auto flat = [](const Tensor& t) { return t.c == 1 ? t.Plane() : 0; };
  return layer.Int(0) > 0 && priors.c == 1 && priors.h >= 2 && flat(offsets) >= 4 * count &&
         flat(scores) >= Times({count, layer.Int(0)}) && out.c == 1 && out.w == 6;
}

int64_t Scratch(const Layer& layer) { return Agree(layer) ? nn::DetectionWork(FormOf(layer), layer.in[2].w / 4) : 0; }

uint32_t Run(const Layer& layer) {
  const nn::DetectionForm form = FormOf(layer);
  const auto inside = [](float value) { return value > 0.0f && value < 1.0f; };
  if (!inside(form.overlap) || !inside(form.confidence)) {
    Log("Error: fNmsThreshold:%f and fConfidenceThreshold:%f.\n", static_cast<double>(form.overlap),
        static_cast<double>(form.confidence));
    return 835;
  }
  if (!Agree(layer)) return 835;
  const Tensor& priors = layer.in[2];
  const nn::DetectionInputs in = {layer.in[0].data, layer.in[1].data, priors.data, priors.data + priors.w,
                                  priors.w / 4};
  nn::FindDetections(form, in, layer.scratch, layer.out->data, layer.out->h);
  return 0;
}

}  // namespace

const LayerKind kDetectionOutputLayer = {.planWord = "DetectionOutput", .minInputs = 3, .scratch = Scratch, .run = Run};

}  // namespace nncpu
