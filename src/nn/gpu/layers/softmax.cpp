// exp(x) over the sum of all of them along one axis.
#include "nn/gpu/layers/layers.h"
#include "nn/model/axes.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor& in = *layer.in;
  const int axis = nn::AxisOf(layer.Int(0), in.dims);
  if (axis < 0) return Fail(0x1100164, "SoftMax Dim Axis Err: %x %x \n", in.dims, layer.Int(0));
  Arguments a = builder->InOut();
  a.p[0] = axis, a.p[1] = in.c, a.p[2] = in.h, a.p[3] = in.w;
  builder->Launch(kSoftmax, a, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kSoftmaxLayer = {
    .planError = "rvSetSoftOutImg_cl", .frontError = "rvSoftmaxInter_cl", .shape = SameShape, .build = Build};

}  // namespace nngpu
