// Product, sum and maximum of maps, value by value, and a factor or an addend a channel.
#include "nn/cpu/border.h"
#include "nn/cpu/layers/layers.h"
#include "nn/cpu/rows.h"

namespace nncpu {
namespace {

enum Operation { kProduct, kSum, kMaximum, kChannelFactors, kChannelAddends };

bool HasBlock(int operation) {
  return operation == kSum || operation == kChannelFactors || operation == kChannelAddends;
}

uint32_t Load(Layer* layer, WeightLoader* loader) {
  const int operation = layer->Int(0);
  if (!HasBlock(operation)) return 0;
  int32_t count = 0;
  if (!loader->reader.Integer(&count) || count < 0) return kRavelBadWeights;
  if (count == 0) return 0;
  if (operation == kSum && count != layer->inputs) {
    Log("iInpImgNum: %d, iCoeffNum: %d \n", layer->inputs, count);
    return kRavelBadWeights;
  }
  return loader->Copy(count, &layer->weights[0]) ? 0 : kRavelBadWeights;
}

bool Misshaped(const Layer& layer) {
  for (int32_t i = 0; i < layer.inputs; ++i)
    if (!layer.in[i].SameShape(*layer.out)) return true;
  return false;
}

int64_t Scratch(const Layer& layer) { return layer.Int(0) == kProduct && Misshaped(layer) ? layer.out->Size() : 0; }

// Smaller maps are centred and their edges repeated.
uint32_t Product(const Layer& layer) {
  const Tensor& out = *layer.out;
  for (int32_t i = 0; i < layer.inputs; ++i) {
    const Tensor& in = layer.in[i];
    const float* values = in.data;
    if (in.c < out.c) return 260;
    if (in.h != out.h || in.w != out.w) {
      const int32_t top = (out.h - in.h) / 2, left = (out.w - in.w) / 2;
      const Pads pads = {top, out.h - in.h - top, left, out.w - in.w - left, 1, 0.0f};
      if (const uint32_t code = MakeBorder(in.data, out.c, in.h, in.w, in.pitch, pads, layer.scratch, out.pitch, true))
        return code;
      values = layer.scratch;
    }
    for (int64_t j = 0; j < out.Size(); ++j) out.data[j] = i == 0 ? values[j] : out.data[j] * values[j];
  }
  return 0;
}

void WeightedSum(const Layer& layer) {
  const Tensor& out = *layer.out;
  const float* factors = layer.weights[0].data;
  for (int32_t i = 0; i < layer.inputs; ++i) {
    const float *in = layer.in[i].data, factor = factors[i];
    for (int64_t j = 0; j < out.Size(); ++j) out.data[j] = i == 0 ? factor * in[j] : factor * in[j] + out.data[j];
  }
}

uint32_t PerChannel(const Layer& layer, bool multiply) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const Values& values = layer.weights[0];
  if (values.count != out.c) {
    Log("iVectLenth: %d, iImgChnl: %d", static_cast<int>(values.count), out.c);
    return 260;
  }
  for (int64_t c = 0; c < out.c; ++c)
    AffineRun(in.data + c * in.pitch, out.data + c * out.pitch, out.pitch, multiply ? values.data[c] : 1.0f,
              multiply ? kNoAddend : values.data[c]);
  return 0;
}

uint32_t Run(const Layer& layer) {
  const int operation = layer.Int(0);
  if (operation < kProduct || operation > kChannelAddends) return Fail(260, "op_elewize not supported  \n");
  const bool alone = operation == kChannelFactors || operation == kChannelAddends;
  if (!alone && layer.inputs < 2) return 260;
  if (operation == kProduct) return Product(layer);
  if (Misshaped(layer)) return 260;
  if (alone) return PerChannel(layer, operation == kChannelFactors);
  if (layer.weights[0].count > 0) return WeightedSum(layer), 0;
  const Tensor& out = *layer.out;
  const auto combine = operation == kSum ? AddRuns : MaxRuns;
  combine(layer.in[0].data, layer.in[1].data, out.data, out.Size());
  for (int32_t i = 2; i < layer.inputs; ++i) combine(out.data, layer.in[i].data, out.data, out.Size());
  return 0;
}

}  // namespace

const LayerKind kEltwiseLayer = {.loadError = "Eltwise Param Set Err: %x \n",
                                 .planWord = "Elt",
                                 .shapeWord = "ELT",
                                 .load = Load,
                                 .scratch = Scratch,
                                 .run = Run};

}  // namespace nncpu
