// Resizes maps, mixing neighbouring values.
#include <cmath>

#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  constexpr uint32_t refused = 0x1100264;
  const int32_t aligned = layer.Int(0);
  if (aligned != 0 && aligned != 1) return Fail(refused, "ResizeBilinear align param error %d \n", aligned);
  Arguments a = builder->InOut();
  // The tests below rest on the steps this leaves in f[0] and f[1], so it has to come first.
  SetSteps(layer, aligned, &a);
  const float down = a.f[0], across = a.f[1];
  const auto near = [](float value, float target) { return std::abs(value - target) <= 0.001f; };
  const bool four = near(down, 4.0f) && near(across, 4.0f);
  // Steps up to 2 go through, with slack for float rounding; above that only 4 both ways does, so
  // 12 to 4 rows, a step of 3 when unaligned, is refused.
  if ((down > 2.001f || across > 2.001f) && !four)
    return Fail(refused, "ResizeBilinear Don't Support %f %f \n", static_cast<double>(across),
                static_cast<double>(down));
  if (four && aligned == 1) {
    Log("ResizeBilinear Don't Support %f %f with align \n", static_cast<double>(across), static_cast<double>(down));
    return refused;
  }
  // Going from 224 to 112 unaligned gives exactly 2, so copying with stride 2 is enough. p[0] and
  // p[1] must be cleared, as kWindow reads them as its starting point.
  if (aligned == 0 && (four || (near(down, 2.0f) && near(across, down)))) {
    a.p[0] = a.p[1] = 0, a.p[3] = four ? 4 : 2;
    builder->Launch(kWindow, a, layer.out->Whole());
  } else {
    builder->Launch(kBilinear, a, layer.out->Whole());
  }
  return 0;
}

}  // namespace

const LayerKind kResizeBilinearLayer = {.planError = "rvSetResizeOutImg_cl",
                                        .frontError = "rvResizeBilinearLayerInter_cl",
                                        .shape = SameChannels,
                                        .build = Build};

}  // namespace nngpu
