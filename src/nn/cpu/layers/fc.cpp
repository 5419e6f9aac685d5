// Fully connected: every output sees the whole input, a vector or a map read channel after channel.
#include "nn/cpu/dots.h"
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Load(Layer* layer, WeightLoader* loader) {
  const Tensor &in = *layer->in, &out = *layer->out;
  const int64_t inputs = in.c * in.Plane(), outputs = out.c * out.Plane();
  int32_t flag = 0, count = 0;
  if (!loader->reader.Integer(&flag)) return kRavelBadWeights;
  if (flag != 0) {
    NoteOddWeights(flag, *loader);
  } else if (!loader->Counted(Times({outputs, inputs}), &layer->weights[0], &count)) {
    Log("iInpChnl: %d, iOutChnl: %d, iOutHgt: %d, iOutWth: %d, iInpHgt: %d, iInpWth: %d, iKnlSize: %d \n", in.c, out.c,
        out.h, out.w, in.h, in.w, count);
    return kRavelBadWeights;
  }
  if (layer->Int(0) == 1 && !loader->Counted(outputs, &layer->weights[1], &count)) {
    Log("iOutChnl: %d, iBiasSize: %d \n", out.c, count);
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t Shape(const Layer& layer) {
  const Tensor& out = *layer.out;
  if (out.dims == 1 && out.c == 1 && out.h == 1) return 0;
  Log("FC Out-Img Dim ERR: C:%d H:%d W:%d", out.c, out.h, out.w);
  return kRavelBadModel;
}

// A vector has four running sums in place of a map's eight, and its products are rounded.
void VectorRow(const float* in, const float* weights, int64_t count, float start, float* out) {
  float lane[4] = {};
  const int64_t whole = count / 8 * 8;
  for (int64_t i = 0; i < whole; i += 8) {
    for (int j = 0; j < 4; ++j) lane[j] += in[i + j] * weights[i + j];
    for (int j = 0; j < 4; ++j) lane[j] += in[i + 4 + j] * weights[i + 4 + j];
  }
  for (int64_t i = whole; i < count; ++i) start += in[i] * weights[i];
  *out = start + ((lane[0] + lane[2]) + (lane[1] + lane[3]));
}

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const float *weights = layer.weights[0].data, *bias = layer.weights[1].data;
  if (weights == nullptr) return 132;
  if (in.dims < 1 || in.dims > 3) return Fail(132, "fc not supoorted \n");
  if (in.dims != 1) {
    DotPlanes(in.data, in.c, in.pitch, in.Plane(), weights, bias, out.data, out.w);
  } else if (in.c != 1 || in.h != 1) {
    Log("iOutVLen: %d, Bias_VectLenth: %d, iOutVLen: %d, Weight_MatHgt: %d, iInpVLen: %d, Weight_MatWth: %d\n", out.w,
        static_cast<int>(layer.weights[1].count), out.w, out.w, in.w, static_cast<int>(in.c * in.Plane()));
    return 132;
  } else {
    for (int64_t i = 0; i < out.w; ++i)
      VectorRow(in.data, weights + i * in.w, in.w, bias != nullptr ? bias[i] : 0.0f, out.data + i);
  }
  return 0;
}

}  // namespace

const LayerKind kFCLayer = {
    .loadError = "FC Param Set Err: %d \n", .planWord = "FC", .load = Load, .shape = Shape, .run = Run};

}  // namespace nncpu
