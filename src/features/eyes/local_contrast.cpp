#include "features/eyes/local_contrast.h"

#include <algorithm>

#include "kit/box_mean.h"
#include "platform/saturate.h"

namespace eyes {

Result RaiseLocalContrast(TMemHandle memory, const BK_Plane& weight, int32_t scale, int32_t strength, int64_t radius,
                          BK_Plane* luma) {
  radius = std::min(radius, (std::min(luma->width, luma->height) - 1) / 2);
  if (radius < 1 || weight.width < 1 || weight.height < 1) return kOk;
  OwnedPlane mean(memory, luma->width, luma->height);
  if (!mean) return kErrorNoMemory;
  TRY(BK_BoxMeanParallel(memory, nullptr, luma, mean.get(), radius));
  const int32_t shift = scale - 1;
  for (int64_t y = 0; y < luma->height; ++y) {
    const uint8_t* weights = weight.data + std::min(y >> shift, weight.height - 1) * weight.pitch;
    const uint8_t* means = mean->data + y * mean->pitch;
    uint8_t* row = luma->data + y * luma->pitch;
    for (int64_t x = 0; x < luma->width; ++x) {
      const int32_t amount = (strength * weights[std::min(x >> shift, weight.width - 1)] + 128) >> 8;
      row[x] = Byte(row[x] + (amount * (row[x] - means[x]) >> 8));
    }
  }
  return kOk;
}

}  // namespace eyes
