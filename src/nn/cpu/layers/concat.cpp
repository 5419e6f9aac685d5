// Joins tensors along an axis.
#include "nn/cpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const Tensor &first = *layer.in, &out = *layer.out;
  // A result below 0 means that the axis word does not suit the first input's dimensions.
  const int axis = nn::AxisOf(layer.Int(0), first.dims);
  if (axis < 0) return Fail(644, "iAxis: %d\n", layer.Int(0));
  // MoveParts runs only after PartsFit has compared the parts with the output; the comma then
  // yields 0.
  if (PartsFit(axis, layer.in, layer.inputs, out)) return MoveParts(axis, layer.in, layer.inputs, out, Move::kJoin), 0;
  // Merely logs each later input beside the first. A single input that does not fit gives 644
  // without a line.
  for (int32_t j = 1; j < layer.inputs; ++j) {
    const Tensor& other = layer.in[j];
    Log("pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
        "pstInpTensor->pstTensData[0].iImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n",
        first.w, j, other.w, first.h, j, other.h);
  }
  return 644;
}

}  // namespace

const LayerKind kConcatLayer = {.planWord = "Conc", .run = Run};

}  // namespace nncpu
