// Resizes maps, mixing neighbouring values.
#include "nn/cpu/layers/layers.h"
#include "nn/cpu/resample.h"

namespace nncpu {
namespace {

int64_t Scratch(const Layer& layer) { return ResampleWork(layer.out->w); }

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (out.h < 2 || out.w < 2 || out.c != in.c) return Fail(900, "Output Image Size Err: %d %d \n", out.h, out.w);
  Resample(in, out, layer.Int(0) == 1, layer.scratch);
  return 0;
}

}  // namespace

const LayerKind kResizeBilinearLayer = {.scratch = Scratch, .run = Run};

}  // namespace nncpu
