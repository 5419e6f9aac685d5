// Gives the same values, in the same order, another shape.
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (in.c * in.Plane() != out.c * out.Plane()) {
    Log("Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.\n");
    return 852;
  }
  const auto odd = [](const Tensor& t) { return (t.dims == 2 && t.c != 1) || (t.dims == 1 && (t.c != 1 || t.h != 1)); };
  if (odd(in) || odd(out)) return Fail(852, "Error: The dimension and channel of the reshape layer.\n");
  Repack(in, out);
  return 0;
}

}  // namespace

const LayerKind kReshapeLayer = {.planWord = "Reshape", .run = Run};

}  // namespace nncpu
