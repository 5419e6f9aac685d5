// Cuts a tensor into several along an axis.
#include "nn/gpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const int axis = nn::AxisOf(layer.Int(0), layer.in->dims);
  if (layer.outputs < 2) return 0x1100294;
  if (axis < 0 || !nn::PartsFit(axis, layer.out, layer.outputs, *layer.in))
    return Fail(0x1100294, "Slice iDims or iAxis param err \n");
  // Where the next part starts along the axis: parts of 3 and 5 channels start at 0 and 3.
  int32_t first = 0;
  for (int32_t i = 0; i < layer.outputs; ++i) {
    const Tensor& part = layer.out[i];
    Arguments a;
    a.a = builder->Of(*layer.in), a.out = builder->Of(part);
    // Only the cut axis gets an offset: p[0] is the column, p[1] the row, p[2] the channel. The
    // step of 1 in p[3] leaves no value out.
    a.p[0] = axis == 2 ? first : 0, a.p[1] = axis == 1 ? first : 0, a.p[2] = axis == 0 ? first : 0, a.p[3] = 1;
    builder->Launch(kWindow, a, part.Whole());
    first += nn::SizeAlong(axis, part);
  }
  return 0;
}

}  // namespace

const LayerKind kSliceLayer = {.frontError = "rvSliceInter_cl", .build = Build};

}  // namespace nngpu
