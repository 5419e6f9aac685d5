// Cuts a tensor into several along an axis.
#include "nn/cpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const Tensor& in = *layer.in;
  const int axis = nn::AxisOf(layer.Int(0), in.dims);
  if (axis < 0 || !PartsFit(axis, layer.out, layer.outputs, in))
    return Fail(660, "Dims: %d,  Axis: %d\n", in.dims, layer.Int(0));
  MoveParts(axis, layer.out, layer.outputs, in, Move::kCut);
  return 0;
}

}  // namespace

const LayerKind kSliceLayer = {.planWord = "Slice", .run = Run};

}  // namespace nncpu
