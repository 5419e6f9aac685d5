// Batch normalisation and Scale: a factor and an addend for each channel of a map or each value of a vector.
#include "nn/cpu/layers/layers.h"
#include "nn/cpu/rows.h"

namespace nncpu {
namespace {

// Factors and addends of a vector stand one a value, of anything else one a plane.
void Affine(const Tensor& in, const Tensor& out, const Values& factors, const float* addends) {
  if (in.dims == 1 && addends != nullptr) return AffineEach(in.data, out.data, in.w, factors.data, addends);
  if (in.dims == 1) {
    for (int64_t i = 0; i < in.w; ++i) out.data[i] = factors.data[i] * in.data[i];
    return;
  }
  // Runs over the input's whole pitch, filler behind the last sample included, so an output plane
  // must have room for that many values too. The factors are indexed by channel here, not by
  // value.
  for (int64_t c = 0; c < in.c; ++c)
    AffineRun(in.data + c * in.pitch, out.data + c * out.pitch, in.pitch, factors.data[c],
              addends != nullptr ? addends[c] : kNoAddend);
}

// Affine goes by the input's channels and writes one output plane for each, so a different number
// of output channels has to be refused before a run.
uint32_t CheckBn(const Layer& layer) {
  if (layer.in->c == layer.out->c) return 0;
  Log("iInpImgC: %d  iOutImgC: %d \n", layer.in->c, layer.out->c);
  return kRavelBadModel;
}

uint32_t LoadBn(Layer* layer, WeightLoader* loader) {
  const int64_t channels = Channels(*layer->in);
  int32_t count = 0;
  // The two blocks are read in the order in which they are stored: factors into weights[0], then
  // addends into weights[1], where RunBn expects them. The messages name the first block B and the
  // second A.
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

uint32_t RunBn(const Layer& layer) {
  // With two dimensions the number of factors must equal the width; otherwise 100 is returned and
  // the output is not touched.
  if (layer.in->dims == 2 && layer.weights[0].count != layer.in->w) return 100;
  Affine(*layer.in, *layer.out, layer.weights[0], layer.weights[1].data);
  return 0;
}

uint32_t CheckScale(const Layer& layer) { return layer.in->c == layer.out->c ? 0 : kRavelBadModel; }

uint32_t LoadScale(Layer* layer, WeightLoader* loader) {
  int32_t count = 0;
  // The factors are counted by the input's channels, the addends by the output's.
  const int64_t factors = Channels(*layer->in), addends = Channels(*layer->out);
  if (!loader->Counted(factors, &layer->weights[0], &count)) {
    Log("iScaleParam: %d, iInpImgChnl: %d \n", count, static_cast<int>(factors));
    return kRavelBadWeights;
  }
  // Addends follow only if word 0 is 1. Otherwise the loader is not asked, and Affine takes a null
  // weights[1].data as a layer without addends.
  if (layer->Int(0) == 1 && !loader->Counted(addends, &layer->weights[1], &count)) {
    Log("iOutImgChnl: %d, iBiasParam: %d \n", static_cast<int>(addends), count);
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t RunScale(const Layer& layer) {
  Affine(*layer.in, *layer.out, layer.weights[0], layer.weights[1].data);
  return 0;
}

}  // namespace

const LayerKind kBnLayer = {.loadError = "BN Param Set Err: %x \n",
                            .planWord = "BN",
                            .shapeWord = "BN",
                            .place = Place::kFramework,
                            .check = CheckBn,
                            .load = LoadBn,
                            .run = RunBn};
const LayerKind kScaleLayer = {.loadError = "Scale Param Set Err: %x \n",
                               .planWord = "Scale",
                               .shapeWord = "Scale",
                               .place = Place::kSameId,
                               .check = CheckScale,
                               .load = LoadScale,
                               .run = RunScale};

}  // namespace nncpu
