#include <algorithm>
#include <array>

#include "features/facecolor/context.h"
#include "kit/convert.h"
#include "kit/resize.h"

namespace {

// The lower of the two levels that a channel value votes for, and the weight of each in sixteenths. Levels have their
// centres at 8, 24, ... 248; beyond the outer ones a part of the vote is lost.
struct Share {
  uint8_t level, lower, upper;
};
constexpr std::array<Share, 256> kShares = [] {
  std::array<Share, 256> shares{};
  for (int c = 0; c < 256; ++c) {
    const int upper_centre = ((c + 8) & 0x1F0) + 8;
    const uint8_t to_upper = static_cast<uint8_t>(upper_centre - c), to_lower = static_cast<uint8_t>(16 - to_upper);
    if (c < 8) {
      shares[c] = {0, to_lower, 0};
    } else {
      const uint8_t level = static_cast<uint8_t>((upper_centre >> 4) - 1);
      shares[c] = {level, to_upper, c < 248 ? to_lower : uint8_t{0}};
    }
  }
  return shares;
}();

}  // namespace

int64_t facecolor::ColourHistogram::Vote(uint8_t c0, uint8_t c1, uint8_t c2, int64_t weight) {
  const Share s0 = kShares[c0], s1 = kShares[c1], s2 = kShares[c2];
  int64_t* const bin = bins_.get() + s0.level * 256 + s1.level * 16 + s2.level;
  int64_t largest = 0;
  const auto add = [&](int offset, int64_t share) {
    bin[offset] += share >> 12;
    largest = std::max(largest, share != 0 ? bin[offset] : 0);
  };
  const int64_t lower = s0.lower * weight, upper = s0.upper * weight;
  add(0, lower * (s1.lower * s2.lower));
  add(1, lower * (s1.lower * s2.upper));
  add(16, lower * (s1.upper * s2.lower));
  add(17, lower * (s1.upper * s2.upper));
  add(256, upper * (s1.lower * s2.lower));
  add(257, upper * (s1.lower * s2.upper));
  add(272, upper * (s1.upper * s2.lower));
  add(273, upper * (s1.upper * s2.upper));
  return largest;
}

Result facecolor::RefineSkinMask(TMemHandle memory, const BK_Image& image, const BK_Plane& face_mask,
                                 BK_Plane* skin_mask) {
  const int32_t width = static_cast<int32_t>(skin_mask->width), height = static_cast<int32_t>(skin_mask->height);
  if (face_mask.width != width || face_mask.height != height) return kErrorInvalidArgument;
  if (width < 1 || height < 1) return 0;
  ColourHistogram inside(memory), outside(memory);
  OwnedImage small(memory, BK_FMT_YUV, width, height), colours(memory, BK_FMT_BGR, width, height);
  if (!inside || !outside || !small || !colours) return kErrorNoMemory;
  BK_DownscaleImage(&image, small.get(), image.width / width, image.height / height);
  if (const Result result = BK_ConvertImage(small.get(), colours.get()); result != 0) return result;

  int64_t most_inside = 0, most_outside = 0;
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* colour = colours->buffer + y * colours->pitch[0];
    const uint8_t* face = face_mask.data + y * face_mask.pitch;
    const uint8_t* skin = skin_mask->data + y * skin_mask->pitch;
    for (int64_t x = 0; x < width; ++x, colour += 3) {
      if (face[x] > 0) most_inside = std::max(most_inside, inside.Vote(colour[0], colour[1], colour[2], face[x]));
      if (skin[x] > face[x]) {
        most_outside = std::max(most_outside, outside.Vote(colour[0], colour[1], colour[2], skin[x] - face[x]));
      }
    }
  }
  if (most_inside == 0 || most_outside == 0) return 0;

  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* colour = colours->buffer + y * colours->pitch[0];
    const uint8_t* face = face_mask.data + y * face_mask.pitch;
    uint8_t* skin = skin_mask->data + y * skin_mask->pitch;
    for (int64_t x = 0; x < width; ++x, colour += 3) {
      int64_t value = skin[x];
      if (value > 0) {
        const int64_t in = inside.At(colour[0], colour[1], colour[2]) + 1;
        const int64_t out = outside.At(colour[0], colour[1], colour[2]) + 1;
        // Exact: both are far below 2^45, so the quotient never rounds up to a whole number.
        if (in < out) value = static_cast<int64_t>(static_cast<double>(value * in) / static_cast<double>(out));
      }
      skin[x] = static_cast<uint8_t>(std::max<int64_t>(value, face[x]));
    }
  }
  return 0;
}
