// Coloured noise, as cameras have it in dim light.
#include <algorithm>
#include <cstdlib>

#include "features/salon/steps.h"
#include "kit/box_mean.h"
#include "platform/saturate.h"

namespace salon {
namespace {

// A pixel's blue (channel 0) or red (2), less its green.
int32_t ColourOf(const uint8_t* pixel, int64_t channel) { return pixel[channel] - pixel[1]; }

// By how much skin's colours differ from those `blot` pixels beside them, in hundredths.
int64_t ColourNoiseOf(const BK_Plane& skin, const ImageDesc& bgr, int64_t blot) {
  int64_t difference = 0, weight = 1;
  for (int64_t y = 0; y < skin.height; y += 4)
    for (int64_t x = blot; x < skin.width - blot; x += 4) {
      const uint8_t* const pixel = bgr.plane[0] + y * bgr.pitch[0] + 3 * x;
      const int64_t inside = skin.data[y * skin.pitch + x];
      for (const int64_t channel : {0, 2}) {
        const int32_t around = ColourOf(pixel - 3 * blot, channel) + ColourOf(pixel + 3 * blot, channel);
        difference += inside * std::abs(2 * ColourOf(pixel, channel) - around);
      }
      weight += inside;
    }
  return 25 * difference / weight;  // two neighbours, two colours
}

}  // namespace

Result CalmColours(const Photo& photo, const BK_Plane& skin, ImageDesc* bgr) {
  constexpr int32_t kClean = 500, kNoisy = 800;
  // Blots are smaller than 8 pixels, and grow with small photos, which are enlarged for the network.
  const int64_t blot = std::clamp<int64_t>(8 * skin.width / photo.source.width, 8, 32);
  const int32_t noise = static_cast<int32_t>(std::clamp<int64_t>(ColourNoiseOf(skin, *bgr, blot), kClean, kNoisy));
  if (noise == kClean) return kOk;
  return kit::RunEach(photo.pool, 2, [&](int64_t i) -> Result {
    const int64_t channel = 2 * i;
    OwnedPlane calm(photo.memory, skin.width, skin.height);
    if (!calm) return kErrorNoMemory;
    const auto for_pixels = [&](auto&& use) {
      for (int64_t y = 0; y < skin.height; ++y)
        for (int64_t x = 0; x < skin.width; ++x) {
          uint8_t* const pixel = bgr->plane[0] + y * bgr->pitch[0] + 3 * x;
          use(pixel[channel], Byte(ColourOf(pixel, channel) + 128), calm->data[y * calm->pitch + x]);
        }
    };
    for_pixels([](uint8_t&, uint8_t colour, uint8_t& mean) { mean = colour; });
    TRY(BK_BoxMeanParallel(photo.memory, nullptr, calm.get(), calm.get(), blot));
    for_pixels([&](uint8_t& value, uint8_t colour, uint8_t mean) {
      value = Byte(value + (mean - colour) * (noise - kClean) / (kNoisy - kClean));
    });
    return kOk;
  });
}

}  // namespace salon
