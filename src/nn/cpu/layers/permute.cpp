// Swaps the axes of a map.
#include "nn/cpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int32_t word = layer.Int(0);
  if (!nn::IsPermuted(word, in, out)) return Fail(772, "premute op not supported \n");
  const int8_t* order = nn::kPermutation[word];
  const int64_t steps[] = {in.pitch, in.w, 1}, step = steps[order[2]];
  for (int64_t c = 0; c < out.c; ++c) {
    for (int64_t y = 0; y < out.h; ++y) {
      const float* from = in.data + c * steps[order[0]] + y * steps[order[1]];
      float* to = out.data + c * out.pitch + y * out.w;
      for (int64_t x = 0; x < out.w; ++x) to[x] = from[x * step];
    }
  }
  return 0;
}

}  // namespace

const LayerKind kPermuteLayer = {.planWord = "Permute", .run = Run};

}  // namespace nncpu
