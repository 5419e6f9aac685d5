// Enlarges maps by a whole factor: every value is repeated, times a factor of its channel.
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Load(Layer* layer, WeightLoader* loader) {
  int32_t found = 0;
  const int32_t count = layer->Int(1);
  if (count >= 0 && loader->Counted(count, &layer->weights[0], &found)) return 0;
  Log("Error: The parameter length of upsample is not match between bin(%d) and proto(%d).\n", found, count);
  return kRavelBadWeights;
}

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t scale = layer.Int(0);
  const Values& factors = layer.weights[0];
  if (scale < 1 || in.w * scale != out.w || in.h * scale != out.h || in.c != out.c) {
    Log(" In/Out Img size error  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d \n", in.w, out.w, in.h,
        out.h);
    return 100;
  }
  if (factors.count != 1 && factors.count != in.c) {
    Log(" scale vector lenth error iScaleLth: %d, ImgChl: %d \n", static_cast<int>(factors.count), in.c);
    return 100;
  }
  for (int64_t c = 0; c < out.c; ++c) {
    const float factor = factors.data[factors.count == 1 ? 0 : c];
    for (int64_t y = 0; y < in.h; ++y) {
      const float* from = in.data + c * in.pitch + y * in.w;
      float* row = out.data + c * out.pitch + y * scale * out.w;
      if (scale == 2) {
        for (int64_t x = 0; x < in.w; ++x) row[2 * x] = row[2 * x + 1] = factor * from[x];
      } else {
        for (int64_t x = 0; x < in.w; ++x) std::fill_n(row + x * scale, scale, factor * from[x]);
      }
      for (int64_t i = 1; i < scale; ++i) std::copy_n(row, out.w, row + i * out.w);
    }
  }
  return 0;
}

}  // namespace

const LayerKind kUpSampleLayer = {
    .loadError = "UpSampling Param Set Err: %d \n", .planWord = "UpSample", .load = Load, .run = Run};

}  // namespace nncpu
