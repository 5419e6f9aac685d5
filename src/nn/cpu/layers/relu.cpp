// The rectifiers: plain, with a slope below zero, and limited to 6.
#include <limits>

#include "nn/cpu/layers/layers.h"
#include "nn/cpu/rows.h"

namespace nncpu {
namespace {

enum Mode { kPlain, kOneSlope, kSlopes };  // any other: limited to 6

uint32_t Load(Layer* layer, WeightLoader* loader) {
  const int32_t slopes = layer->Int(1), channels = layer->in->c;
  if ((slopes == 1 || slopes == channels || slopes == layer->in->w) && loader->Copy(slopes, &layer->weights[0]))
    return 0;
  Log("iSlopeLen: %d, iInpChnl: %d \n", slopes, channels);
  return kRavelBadWeights;
}

void Rectify(const float* in, float* out, int64_t count, int mode, float slope) {
  if (mode == kOneSlope || mode == kSlopes) return SlopeRun(in, out, count, slope);
  ClampRun(in, out, count, 0.0f, mode == kPlain ? std::numeric_limits<float>::infinity() : 6.0f);
}

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const Values& slopes = layer.weights[0];
  const int mode = layer.Int(0);
  const int64_t channels = Channels(in);
  if (slopes.count != 1 && slopes.count != channels) {
    Log("iSlopeNum: %d, iInpImgChnl: %d, iSlopeNum: %d \n", static_cast<int>(slopes.count), static_cast<int>(channels),
        static_cast<int>(slopes.count));
    return 68;
  }
  const bool one = slopes.count == 1;
  if (one || (mode != kOneSlope && mode != kSlopes)) {
    Rectify(in.data, out.data, in.dims == 1 ? in.w : in.Size(), mode, slopes.data[0]);
  } else if (in.dims == 1) {
    for (int64_t i = 0; i < in.w; ++i) Rectify(in.data + i, out.data + i, 1, mode, slopes.data[i]);
  } else {
    for (int64_t c = 0; c < in.c; ++c)
      Rectify(in.data + c * in.pitch, out.data + c * out.pitch, in.pitch, mode, slopes.data[c]);
  }
  return 0;
}

}  // namespace

const LayerKind kReluLayer = {.loadError = "Relu Param Set Err: %x \n",
                              .planWord = "Relu",
                              .shapeWord = "Relu",
                              .place = Place::kFramework,
                              .load = Load,
                              .run = Run};

}  // namespace nncpu
