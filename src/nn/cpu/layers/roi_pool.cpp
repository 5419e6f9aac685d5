// Pools a region of a map, as Proposal finds them, into cells: the largest or the mean value of each.
#include <cmath>

#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

uint32_t Check(const Layer& layer) {
  if (layer.in->c == layer.out->c) return 0;
  Log("iInpImgC: %d, iOutImgC: %d \n", layer.in->c, layer.out->c);
  return kRavelBadModel;
}

// The input cells that belong to one output cell along an axis.
struct Bin {
  int64_t first, end;
  Bin(int32_t low, int32_t high, int32_t cells, int32_t i, int32_t size) {
    const int64_t extent = std::max<int64_t>(int64_t{high} - low + 1, 1);
    const float step = static_cast<float>(extent) / static_cast<float>(cells);
    first = std::clamp<int64_t>(int64_t{low} + SaturatingTruncate<int32_t>(static_cast<float>(i) * step), 0, size);
    end = std::clamp<int64_t>(int64_t{low} + SaturatingTruncate<int32_t>(std::ceil(step * static_cast<float>(i + 1))),
                              0, size);
  }
  bool Empty() const { return end <= first; }
};

float PoolBin(const float* plane, int32_t width, const Bin& y, const Bin& x, bool largest) {
  if (x.Empty() || y.Empty()) return 0.0f;
  float value = largest ? plane[y.first * width + x.first] : 0.0f;
  for (int64_t i = y.first; i < y.end; ++i)
    for (int64_t j = x.first; j < x.end; ++j)
      value = largest ? std::max(value, plane[i * width + j]) : value + plane[i * width + j];
  return largest ? value : value / static_cast<float>((y.end - y.first) * (x.end - x.first));
}

uint32_t Run(const Layer& layer) {
  const Tensor &map = layer.in[0], &regions = layer.in[1], &out = *layer.out;
  const float scale = layer.Real(1);
  if (regions.w < 4) return Fail(884, "Error: The number of ROIs is 0.\n");
  // Every region fills the same cells, so the last one stays.
  const float* region = regions.data + (regions.h - int64_t{1}) * regions.w;
  int32_t corner[4];
  for (int i = 0; i < 4; ++i) corner[i] = SaturatingTruncate<int32_t>(region[i] * scale + 0.5f);
  for (int64_t c = 0; c < out.c; ++c) {
    for (int32_t y = 0; y < out.h; ++y) {
      const Bin rows(corner[1], corner[3], out.h, y, map.h);
      for (int32_t x = 0; x < out.w; ++x)
        out.data[c * out.pitch + int64_t{y} * out.w + x] = PoolBin(
            map.data + c * map.pitch, map.w, rows, Bin(corner[0], corner[2], out.w, x, map.w), layer.Int(0) == 0);
    }
  }
  return 0;
}

}  // namespace

const LayerKind kRoiPoolLayer = {.planWord = "RoiPool", .minInputs = 2, .check = Check, .run = Run};

}  // namespace nncpu
