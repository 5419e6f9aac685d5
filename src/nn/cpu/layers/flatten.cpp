// Reads a map or a table as a vector.
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const int32_t axis = layer.Int(0), end = layer.Int(1);
  const bool known = (axis == 0 && (end == 1 || end == 2)) || (axis == 1 && end == 2);
  const Tensor &in = *layer.in, &out = *layer.out;
  if (!known || in.c * in.Plane() != out.c * out.Plane()) return Fail(804, "iAxis: %d, iEndAxis: %d\n", axis, end);
  Repack(in, out);
  return 0;
}

}  // namespace

const LayerKind kFlattenLayer = {.planWord = "Flatten", .run = Run};

}  // namespace nncpu
