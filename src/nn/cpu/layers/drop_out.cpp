// Multiplies all values by one factor, in place.
#include "nn/cpu/layers/layers.h"
#include "nn/cpu/rows.h"

namespace nncpu {
namespace {

uint32_t Run(const Layer& layer) {
  const Tensor& t = *layer.out;
  if (layer.Real(0) != 1.0f) AffineRun(t.data, t.data, t.Size(), layer.Real(0), kNoAddend);
  return 0;
}

}  // namespace

const LayerKind kDropOutLayer = {.planWord = "DropOut", .shapeWord = "DropOut", .place = Place::kSame, .run = Run};

}  // namespace nncpu
