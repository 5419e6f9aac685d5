// Fully connected: every output sees the whole input.
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

// Between two maps of more than one place the layer multiplies the channels of each place, like a convolution of one
// tap.
bool PerPlace(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  return in.dims == 3 && out.dims == 3 && (out.h != 1 || out.w != 1);
}

// Rows of weights: for each input row its columns, filled up to fours.
uint32_t Load(Layer* layer, WeightLoader* loader) {
  const Tensor &in = *layer->in, &out = *layer->out;
  const bool places = PerPlace(*layer);
  const int64_t outputs = places ? out.c : out.Size(), width = places ? in.c : in.w, rows = places ? 1 : in.c * in.h;
  int32_t flag = 0, count = 0;
  if (!loader->reader.Integer(&flag)) return kBadWeights;
  if (flag == 0) {
    std::vector<float> weights;
    const int64_t expected = std::min<int64_t>(outputs, INT32_MAX) * std::min<int64_t>(width * rows, INT32_MAX);
    if (!loader->Counted(expected, &weights, &count)) return kBadWeights;
    const int32_t run = Parts(static_cast<int32_t>(width), 4) * 4, length = static_cast<int32_t>(run * rows);
    std::vector<float> packed(static_cast<size_t>(outputs * length));
    for (int64_t i = 0; i < outputs * rows; ++i)
      std::copy_n(weights.data() + i * width, width, packed.data() + i * run);
    const Code code = loader->device->MakeWeights(packed.data(), length, static_cast<int32_t>(outputs), &layer->w);
    if (code != 0) return Fail(static_cast<uint32_t>(code), "rvCreateFCCLMat ERR: %x \n", static_cast<uint32_t>(code));
  }
  std::vector<float> bias(static_cast<size_t>(outputs));
  if (layer->Int(0) == 1 && !loader->Counted(outputs, &bias, &count)) return kBadWeights;
  return loader->Vector(bias, &layer->u);
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (layer.w == nullptr) return kBadWeights;
  Arguments a = builder->InOut();
  a.w = layer.w.get(), a.u = layer.u.get();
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

}  // namespace

const LayerKind kFCLayer = {.loadError = "rvFC",
                            .planError = "rvSetFCOutImg_cl",
                            .frontError = "rvInnerProductInter_cl",
                            .load = Load,
                            .build = Build};

}  // namespace nngpu
