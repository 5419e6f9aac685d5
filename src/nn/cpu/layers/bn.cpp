// Batch normalisation: a factor and an addend for each channel of a map or each value of a vector. The factors come
// first.
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Check(const Layer& layer) {
  if (layer.in->c == layer.out->c) return 0;
  Log("iInpImgC: %d  iOutImgC: %d \n", layer.in->c, layer.out->c);
  return kRavelBadModel;
}

uint32_t Load(Layer* layer, WeightLoader* loader) {
  const int64_t channels = Channels(*layer->in);
  int32_t count = 0;
  if (!loader->Counted(channels, &layer->weights[0], &count)) {
    Log("iABLen: %d, iBParamSize: %d \n", static_cast<int>(channels), count);
    return kRavelBadWeights;
  }
  if (!loader->Counted(channels, &layer->weights[1], &count)) {
    Log("iABLen: %d, iAParamSize: %d \n", static_cast<int>(channels), count);
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t Run(const Layer& layer) {
  if (layer.in->dims == 2 && layer.weights[0].count != layer.in->w) return 100;
  Affine(*layer.in, *layer.out, layer.weights[0], layer.weights[1].data);
  return 0;
}

}  // namespace

const LayerKind kBNLayer = {.loadError = "BN Param Set Err: %x \n",
                            .planWord = "BN",
                            .shapeWord = "BN",
                            .place = Place::kFramework,
                            .check = Check,
                            .load = Load,
                            .run = Run};

}  // namespace nncpu
