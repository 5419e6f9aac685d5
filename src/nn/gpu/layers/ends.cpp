// Where a network begins and ends: the picture, the inner product, and a detector's boxes.
#include "nn/gpu/device/half.h"
#include "nn/gpu/layers/layers.h"
#include "nn/model/detections.h"

namespace nngpu {
namespace {

uint32_t BuildInput(const Layer& layer, const Layer*, Builder* builder) {
  int32_t form = 0;
  while (builder->net().inputs[static_cast<size_t>(form)].layer != layer.index) ++form;
  builder->Add(Step::kInput).label = form;
  return 0;
}

// Rows of weights: for each input row its columns, filled up to fours. Between two maps of more than one place the
// layer multiplies the channels of each place, like a convolution of one tap.
bool PerPlace(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  return in.dims == 3 && out.dims == 3 && (out.h != 1 || out.w != 1);
}

uint32_t LoadProduct(Layer* layer, WeightBlocks* blocks) {
  const Tensor &in = *layer->in, &out = *layer->out;
  const bool places = PerPlace(*layer);
  const int64_t outputs = places ? out.c : out.Size(), width = places ? in.c : in.w, rows = places ? 1 : in.c * in.h;
  int32_t flag = 0, count = 0;
  if (!blocks->reader.Integer(&flag)) return kBadWeights;
  if (flag == 0) {
    std::vector<float> weights;
    const int64_t expected = std::min<int64_t>(outputs, INT32_MAX) * std::min<int64_t>(width * rows, INT32_MAX);
    if (!blocks->Counted(expected, &weights, &count)) return kBadWeights;
    const int32_t run = Parts(static_cast<int32_t>(width), 4) * 4, length = static_cast<int32_t>(run * rows);
    std::vector<float> packed(static_cast<size_t>(outputs * length));
    for (int64_t i = 0; i < outputs * rows; ++i)
      std::copy_n(weights.data() + i * width, width, packed.data() + i * run);
    const Code code = blocks->device->MakeWeights(packed.data(), length, static_cast<int32_t>(outputs), &layer->w);
    if (code != 0) return Fail(static_cast<uint32_t>(code), "rvCreateFCCLMat ERR: %x \n", static_cast<uint32_t>(code));
  }
  std::vector<float> bias(static_cast<size_t>(outputs));
  if (layer->Int(0) == 1 && !blocks->Counted(outputs, &bias, &count)) return kBadWeights;
  return blocks->Vector(bias, &layer->u);
}

uint32_t BuildProduct(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (layer.w == nullptr) return kBadWeights;
  Arguments a;
  a.a = builder->Of(in), a.out = builder->Of(out), a.w = layer.w.get(), a.u = layer.u.get();
  if (PerPlace(layer)) {
    if (in.h != out.h || in.w != out.w) return kBadModel;
    a.p[0] = in.c, a.p[1] = out.c, a.p[4] = out.h;
    builder->Launch(kConv1x1, a, out.w, Parts(out.h, 2), Parts(out.c, 4));
    return 0;
  }
  const bool channels = out.dims == 3;  // C x 1 x 1
  if (!channels && (out.c != 1 || out.h != 1)) return kBadModel;
  a.p[0] = in.c, a.p[1] = in.h, a.p[2] = in.w, a.p[3] = Parts(in.w, 4) * 4;
  a.p[4] = channels ? out.c : out.w, a.p[5] = channels;
  builder->Launch(kProduct, a, out.Whole());
  return 0;
}

uint32_t LoadPriors(Layer* layer, WeightBlocks* blocks) {
  for (int i = 0; i < 3; ++i) {
    int32_t count = 0;
    if (blocks->Counted(std::max(layer->Int(i), 0), &layer->values[i], &count)) continue;
    Log("NET INIT LOADMODEL ERROR! %d, %d\n", count, layer->Int(i));
    return kBadWeights;
  }
  return 0;
}

bool PriorShape(const Layer& layer) { return layer.out->h == 2 && layer.out->c == 1; }

// They follow from the sizes alone: computed once, written in every pass, since the image serves others too.
uint32_t BuildPriors(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &map = layer.in[0], &picture = layer.in[1], &out = *layer.out;
  nn::PriorLists lists;
  for (int i = 0; i < 3; ++i)
    lists.values[i] = layer.values[i].data(), lists.counts[i] = static_cast<int64_t>(layer.values[i].size());
  const int64_t boxes = nn::PriorsPerCell(layer.words, lists);
  if ((lists.counts[1] != 0 && lists.counts[1] != lists.counts[0]) || boxes > out.w ||
      out.w != int64_t{map.h} * map.w * boxes * 4)
    return kBadModel;
  std::vector<float> values(static_cast<size_t>(out.Size()));
  nn::WritePriors(layer.words, lists, map.h, map.w, picture.h, picture.w, out.w, values.data());
  Step& step = builder->Add(Step::kWrite);
  step.halves.resize(values.size());
  FloatsToHalves(values.data(), static_cast<int64_t>(values.size()), step.halves.data());
  return 0;
}

bool DetectionShape(const Layer& layer) { return layer.out->w == 6 && layer.out->c == 1; }

uint32_t BuildDetections(const Layer& layer, const Layer*, Builder* builder) {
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

const LayerKind kInpImgLayer = {.frontError = "rvInpImgInter_cl", .minInputs = 0, .build = BuildInput};
const LayerKind kFcLayer = {.loadError = "rvFC",
                            .planError = "rvSetFCOutImg_cl",
                            .frontError = "rvInnerProductInter_cl",
                            .load = LoadProduct,
                            .build = BuildProduct};
const LayerKind kPriorBoxLayer = {.loadError = "rvPriorBox",
                                  .planError = "rvSetPriorBoxOutImg_cl",
                                  .frontError = "rvPriorBoxInter_cl",
                                  .minInputs = 2,
                                  .load = LoadPriors,
                                  .shape = PriorShape,
                                  .build = BuildPriors};
const LayerKind kDetectionOutputLayer = {.planError = "rvSetDetectionOutputOutImg_cl",
                                         .frontError = "rvDetectionOutput_c",
                                         .minInputs = 3,
                                         .shape = DetectionShape,
                                         .build = BuildDetections};

}  // namespace nngpu
