// 1 / (1 + exp(-x)).
#include <cmath>

#include "nn/cpu/exp4.h"
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t count = in.Plane(), fours = count / 4 * 4;
  for (int64_t c = 0; c < in.c; ++c) {
    const float* from = in.data + c * in.pitch;
    float* to = out.data + c * out.pitch;
    for (int64_t i = 0; i < fours; ++i) to[i] = 1.0f / (FastExp(-from[i]) + 1.0f);
    for (int64_t i = fours; i < count; ++i)
      to[i] = static_cast<float>(1.0 / (std::exp(-static_cast<double>(from[i])) + 1.0));
  }
  return 0;
}

}  // namespace

const LayerKind kSigmoidLayer = {.planWord = "Sigmoid", .shapeWord = "Sigmoid", .place = Place::kFramework, .run = Run};

}  // namespace nncpu
