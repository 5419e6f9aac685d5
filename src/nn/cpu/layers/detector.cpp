// The end of a face detector: PriorBox lays boxes over the picture, DetectionOutput moves them onto the faces.
#include "nn/cpu/layers/layers.h"
#include "nn/model/detections.h"

namespace nncpu {
namespace {

uint32_t CheckPriors(const Layer& layer) {
  const int32_t smallest = layer.Int(0), largest = layer.Int(1);
  return smallest >= 0 && layer.Int(2) >= 0 && (largest == 0 || largest == smallest) ? 0 : kRavelBadModel;
}

uint32_t LoadPriors(Layer* layer, WeightLoader* loader) {
  static constexpr const char* kWords[][2] = {
      {"iMinSizeSize", "stMinSizesVec"}, {"iMaxSizeSize", "stMaxSizesVec"}, {"iAspectRateNum", "stAspectRatiosVec"}};
  for (int i = 0; i < 3; ++i) {
    int32_t count = 0;
    if (loader->Counted(layer->Int(i), &layer->weights[i], &count)) continue;
    Log("%s: %d, %s.iVectLenth: %d \n", kWords[i][0], count, kWords[i][1], layer->Int(i));
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t RunPriors(const Layer& layer) {
  const Tensor &map = layer.in[0], &picture = layer.in[1], &out = *layer.out;
  nn::PriorLists lists;
  for (int i = 0; i < 3; ++i) lists.values[i] = layer.weights[i].data, lists.counts[i] = layer.weights[i].count;
  if (out.c != 1 || out.h < 2 || out.w != Times({map.Plane(), nn::PriorsPerCell(layer.words, lists), 4})) return 787;
  nn::WritePriors(layer.words, lists, map.h, map.w, picture.h, picture.w, out.w, out.data);
  return 0;
}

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

int64_t ScratchDetections(const Layer& layer) {
  return Agree(layer) ? nn::DetectionWork(FormOf(layer), layer.in[2].w / 4) : 0;
}

uint32_t RunDetections(const Layer& layer) {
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

const LayerKind kPriorBoxLayer = {.loadError = "PriorBox Param Set Err: %x \n",
                                  .planWord = "PriorBox",
                                  .minInputs = 2,
                                  .check = CheckPriors,
                                  .load = LoadPriors,
                                  .run = RunPriors};
const LayerKind kDetectionOutputLayer = {
    .planWord = "DetectionOutput", .minInputs = 3, .scratch = ScratchDetections, .run = RunDetections};

}  // namespace nncpu
