#include "nn/model/pixels.h"

namespace nn {
namespace {

constexpr Packing kPackings[] = {
    {1, 3, 3, {0, 1, 2}, false},       {2, 3, 3, {0, 1, 2}, false},       {4, 1, 1, {0}, false},
    {8, 4, 4, {0, 1, 2, 3}, false},    {0x10002, 3, 3, {2, 1, 0}, false}, {0x20001, 3, 3, {2, 1, 0}, false},
    {0x10004, 1, 3, {0, 0, 0}, false}, {0x20004, 1, 3, {0, 0, 0}, false}, {0x10008, 4, 3, {0, 1, 2}, false},
    {0x20008, 4, 3, {2, 1, 0}, false}, {0x40001, 3, 1, {0, 1, 2}, true},  {0x40002, 3, 1, {2, 1, 0}, true},
    {0x40008, 4, 1, {0, 1, 2}, true},
};

}  // namespace

const Packing* PackingOf(uint32_t mode) {
  for (const Packing& packing : kPackings)
    if (packing.mode == mode) return &packing;
  return nullptr;
}

void UnpackPixels(const Packing& packing, const uint8_t* pixels, int64_t count, float* planes, int64_t pitch) {
  const int64_t step = packing.bytes;
  if (packing.grey) {
    const uint8_t *r = pixels + packing.byte[0], *g = pixels + packing.byte[1], *b = pixels + packing.byte[2];
    for (int64_t i = 0; i < count; ++i)
      planes[i] = static_cast<float>((77 * r[i * step] + 150 * g[i * step] + 29 * b[i * step]) >> 8);
    return;
  }
  for (int plane = 0; plane < packing.planes; ++plane) {
    float* to = planes + plane * pitch;
    const uint8_t* from = pixels + packing.byte[plane];
    if (step == 1)
      for (int64_t i = 0; i < count; ++i) to[i] = from[i];
    else
      for (int64_t i = 0; i < count; ++i) to[i] = from[i * step];
  }
}

}  // namespace nn
