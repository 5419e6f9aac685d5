// Divides a map by its length: at each place over the channels, of each channel, or of the whole map.
#include <cmath>

#include "nn/cpu/layers/layers.h"
#include "nn/cpu/rows.h"

namespace nncpu {
namespace {

uint32_t Load(Layer* layer, WeightLoader* loader) {
  int32_t count = 0;
  const int64_t expected = layer->Int(2) == 1 ? 1 : layer->in->c;
  return loader->Counted(expected, &layer->weights[0], &count) ? 0 : kRavelBadWeights;
}

// Adds up in four running sums, the gap behind a plane left out.
void AddSquares(const float* values, int64_t count, float* lane) {
  for (int64_t i = 0; i < count; ++i) lane[i % 4] += values[i] * values[i];
}

float OneOverLength(const float* lane, float eps) {
  const float sum = eps + (lane[3] + (lane[2] + (lane[0] + lane[1])));
  return static_cast<float>(1.0 / std::sqrt(static_cast<double>(sum)));
}

int64_t Scratch(const Layer& layer) { return layer.in->Plane(); }

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const bool overPlane = layer.Int(0) == 1, overChannels = layer.Int(1) == 1, shared = layer.Int(2) == 1;
  const float eps = layer.Real(3), *factors = layer.weights[0].data;
  if (!in.SameShape(out)) {
    Log("pstInpImg->iImgChnl: %d, pstOutImg->iImgChnl: %d, pstInpImg->iImgHgt: %d, pstOutImg->iImgHgt: %d, "
        "pstInpImg->iImgWth: %d, pstOutImg->iImgWth: %d \n",
        in.c, out.c, in.h, out.h, in.w, out.w);
    return 820;
  }
  if (!overPlane && !overChannels) return Fail(820, "normalize op not supported\n");
  const int64_t count = in.Plane();
  if (!overPlane) {
    float* scale = layer.scratch;
    std::fill_n(scale, count, eps);
    for (int64_t c = 0; c < in.c; ++c)
      for (int64_t i = 0; i < count; ++i) scale[i] += in.data[c * in.pitch + i] * in.data[c * in.pitch + i];
    for (int64_t i = 0; i < count; ++i)
      scale[i] = static_cast<float>(1.0 / std::sqrt(static_cast<double>(scale[i])) * (shared ? factors[0] : 1.0f));
    for (int64_t c = 0; c < in.c; ++c)
      for (int64_t i = 0; i < count; ++i)
        out.data[c * out.pitch + i] = in.data[c * in.pitch + i] * (shared ? scale[i] : scale[i] * factors[c]);
    return 0;
  }
  float lane[4] = {};
  if (overChannels)
    for (int64_t c = 0; c < in.c; ++c) AddSquares(in.data + c * in.pitch, count, lane);
  for (int64_t c = 0; c < in.c; ++c) {
    if (!overChannels) {
      std::fill_n(lane, 4, 0.0f);
      AddSquares(in.data + c * in.pitch, count, lane);
    }
    const float factor = factors[shared ? 0 : c] * OneOverLength(lane, eps);
    AffineRun(in.data + c * in.pitch, out.data + c * out.pitch, count, factor, kNoAddend);
  }
  return 0;
}

}  // namespace

const LayerKind kNormalizeLayer = {.loadError = "Normalize Param Set Err: %x \n",
                                   .planWord = "Normalize",
                                   .load = Load,
                                   .scratch = Scratch,
                                   .run = Run};

}  // namespace nncpu
