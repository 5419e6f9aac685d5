// The end of a face detector: PriorBox lays boxes over the picture, DetectionOutput moves them onto the faces.
#include <cmath>

#include "nn/cpu/layers/layers.h"
#include "nn/model/detections.h"

namespace nncpu {
namespace {

constexpr int kFromInputs = -123;  // stands for a size or a step that follows from the inputs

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

struct BoxWriter {
  float width, height;  // of the picture
  float cx, cy;
  float* to;
  void Add(float halfW, float halfH) {
    to[0] = (cx - halfW) / width, to[1] = (cy - halfH) / height;
    to[2] = (cx + halfW) / width, to[3] = (cy + halfH) / height;
    to += 4;
  }
};

void AddBoxes(const Layer& layer, bool flip, BoxWriter* box) {
  const Values &smallest = layer.weights[0], &largest = layer.weights[1], &ratios = layer.weights[2];
  for (int64_t i = 0; i < smallest.count; ++i) {
    const float size = smallest.data[i];
    box->Add(size * 0.5f, size * 0.5f);
    if (largest.count > 0) {
      const float half = std::sqrt(size * largest.data[i]) * 0.5f;
      box->Add(half, half);
    }
    for (int64_t j = 0; j < ratios.count; ++j) {
      const double root = std::sqrt(static_cast<double>(ratios.data[j]));
      const float halfW = static_cast<float>(root * size) * 0.5f, halfH = static_cast<float>(size / root) * 0.5f;
      box->Add(halfW, halfH);
      if (flip) box->Add(halfH, halfW);
    }
  }
}

uint32_t RunPriors(const Layer& layer) {
  const Tensor &map = layer.in[0], &picture = layer.in[1], &out = *layer.out;
  const bool flip = layer.Int(3) == 1;
  const int64_t sizes = layer.weights[0].count;
  const int64_t boxes = sizes + layer.weights[1].count + Times({layer.weights[2].count, sizes, flip ? 2 : 1});
  if (out.c != 1 || out.h < 2 || out.w != Times({map.Plane(), boxes, 4})) return 787;
  const int32_t height = layer.Int(9) == kFromInputs ? picture.h : layer.Int(9);
  const int32_t width = layer.Int(10) == kFromInputs ? picture.w : layer.Int(10);
  const auto stepOf = [](float step, int32_t whole, int32_t cells) {
    return step == kFromInputs ? static_cast<float>(whole) / static_cast<float>(cells) : step;
  };
  const float stepY = stepOf(layer.Real(11), height, map.h), stepX = stepOf(layer.Real(12), width, map.w);
  const float offset = layer.Real(13);
  BoxWriter box = {static_cast<float>(width), static_cast<float>(height), 0, 0, out.data};
  for (int32_t y = 0; y < map.h; ++y) {
    box.cy = offset * stepY + stepY * static_cast<float>(y);
    box.cx = offset * stepX;
    for (int32_t x = 0; x < map.w; ++x, box.cx += stepX) AddBoxes(layer, flip, &box);
  }
  if (layer.Int(4) == 1)
    for (int64_t i = 0; i < out.w; ++i) out.data[i] = out.data[i] > 0.0f ? std::min(out.data[i], 1.0f) : 0.0f;
  for (int64_t i = 0; i < out.w; ++i) out.data[out.w + i] = layer.Real(5 + i % 4);
  return 0;
}

nn::DetectionForm FormOf(const Layer& layer) {
  return {layer.Int(0), layer.Int(1), layer.Real(2), layer.Int(3), layer.Int(4), layer.Real(5)};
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
