#include "makeup/template_modes.h"

#include "platform/saturate.h"

namespace makeup {

Result Spread(TMemHandle memory, const MkMask& shape, const float onto_face[6], MkMask* out) {
  struct Sum {
    int64_t weight, value;
  };
  const float* const m = onto_face;
  const int64_t width = kit::Width(out->rect), height = kit::Height(out->rect);
  auto sums = MemBlock<Sum>::Zeroed(memory, width * height);
  if (!sums) return kErrorNoMemory;
  for (int32_t y = shape.rect.top; y < shape.rect.bottom; ++y)
    for (int32_t x = shape.rect.left; x < shape.rect.right; ++x) {
      const auto fx = static_cast<float>(x), fy = static_cast<float>(y);
      const auto at = [&](const float* row, int32_t start) {  // in 24.8
        return SaturatingTruncate<int64_t>(256 * (row[0] * fx + row[1] * fy + row[2] - static_cast<float>(start)));
      };
      const int64_t across = at(m, out->rect.left), down = at(m + 3, out->rect.top);
      const int64_t column = across >> 8, row = down >> 8, right = across & 255, below = down & 255;
      if (column < 0 || row < 0 || column >= width - 1 || row >= height - 1) continue;
      const int64_t value = shape.data[(y - shape.rect.top) * shape.pitch + x - shape.rect.left];
      Sum* const sum = &sums[row * width + column];
      const auto add = [value](Sum& to, int64_t weight) { to.weight += weight, to.value += weight * value; };
      add(sum[0], (256 - right) * (256 - below));
      add(sum[1], right * (256 - below));
      add(sum[width], (256 - right) * below);
      add(sum[width + 1], right * below);
    }
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x) {
      const Sum& sum = sums[y * width + x];
      if (sum.weight > 0) out->data[y * out->pitch + x] = static_cast<uint8_t>(sum.value / sum.weight);
    }
  return kOk;
}

}  // namespace makeup
