// A factor, and perhaps an addend, for each channel of a map or each value of a vector.
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Check(const Layer& layer) { return layer.in->c == layer.out->c ? 0 : kRavelBadModel; }

uint32_t Load(Layer* layer, WeightLoader* loader) {
  int32_t count = 0;
  const int64_t factors = Channels(*layer->in), addends = Channels(*layer->out);
  if (!loader->Counted(factors, &layer->weights[0], &count)) {
    Log("iScaleParam: %d, iInpImgChnl: %d \n", count, static_cast<int>(factors));
    return kRavelBadWeights;
  }
  if (layer->Int(0) == 1 && !loader->Counted(addends, &layer->weights[1], &count)) {
    Log("iOutImgChnl: %d, iBiasParam: %d \n", static_cast<int>(addends), count);
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t Run(const Layer& layer) {
  const int64_t channels = Channels(*layer.in), addends = layer.weights[1].count;
  if (layer.Int(0) == 1 && addends != channels) {  // a vector whose output is called a map
    Log("pstInpImg->iImgChnl: %d, pstBiasData->iVectLenth: %d\n", static_cast<int>(channels),
        static_cast<int>(addends));
    return 628;
  }
  Affine(*layer.in, *layer.out, layer.weights[0], layer.weights[1].data);
  return 0;
}

}  // namespace

const LayerKind kScaleLayer = {.loadError = "Scale Param Set Err: %x \n",
                               .planWord = "Scale",
                               .shapeWord = "Scale",
                               .place = Place::kSameId,
                               .check = Check,
                               .load = Load,
                               .run = Run};

}  // namespace nncpu
