/*
 * Finds skin-coloured points on a grid in a face, condenses their colours into one, thins the
 * points out by their distance from a given colour, and cuts from a mask what hangs together with
 * the face's middle. Collecting fills the caller's sample list; its colours can then give the
 * representative colour, which suits trimming as the reference. Trimming sorts the list in place,
 * so colours and positions have to move as pairs. The mask part shares nothing with the samples:
 * it makes a thresholded copy of the source and empties that copy while it fills the destination.
 */
#include "corvane/skin_samples.h"

#include <algorithm>

#include "corvane/skin_like.h"
#include "kit/convert.h"
#include "kit/histogram.h"
#include "kit/mask.h"

namespace {

// Mean of the 4 x 4 pixels from two before (x, y) to one behind.
uint32_t BlockMean(const BK_Image& image, int64_t x, int64_t y) {
  // Starting at 8, half of the 16 pixels summed, makes the shift by four below round to nearest: a
  // sum of 1000 gives 1008 >> 4 = 63 for a mean of 62.5.
  uint32_t sums[3] = {8, 8, 8};
  for (int64_t row = y - 2; row < y + 2; ++row) {
    for (int64_t column = x - 2; column < x + 2; ++column) {
      const uint32_t pixel = BK_GetPixel(&image, column, row);
      sums[0] += pixel >> 16 & 255;
      sums[1] += pixel >> 8 & 255;
      sums[2] += pixel & 255;
    }
  }
  // BGR sums change places first, so that BK_RgbToYuv finds red on top. Pixels of formats that are
  // neither BGR nor RGB count as Y, U, V already and are not converted.
  const bool bgr = image.format == kKitBgr;
  const bool rgb = (image.format & ~0x1000000u) == kKitRgb;
  if (bgr) std::swap(sums[0], sums[2]);
  uint32_t colour = sums[0] >> 4 << 16 | sums[1] >> 4 << 8 | sums[2] >> 4;
  if (bgr || rgb) BK_RgbToYuv(colour, &colour);
  return colour;
}

int64_t Square(int64_t value) { return value * value; }

}  // namespace

void BK_SortSamplesByKey(BK_SampleList* samples, int64_t* keys) {
  // A selection sort: quadratic, but without extra memory and short enough for lists of a few
  // hundred samples. Samples with equal keys may change their order.
  for (int64_t i = 0; i < samples->count; ++i) {
    const int64_t least = std::min_element(keys + i, keys + samples->count) - keys;
    std::swap(keys[i], keys[least]);
    std::swap(samples->colours[i], samples->colours[least]);
    std::swap(samples->positions[i], samples->positions[least]);
  }
}

Result BK_CollectSkinSamples(const BK_Image* image, const int32_t rect[4], BK_SampleList* out, int64_t margin) {
  if (image == nullptr || rect == nullptr || out == nullptr) return kErrorInvalidArgument;
  out->count = 0;
  const int64_t left = rect[0], top = rect[1], right = rect[2], bottom = rect[3];
  // Rounded up, so 16 steps cover the rectangle: a width of 100 gives a step of 7, and a margin of
  // 2 then takes 14 pixels off either side.
  const int64_t step_x = (right - left + 15) / 16, step_y = (bottom - top + 15) / 16;
  const int64_t x0 = left + margin * step_x, x1 = right - margin * step_x;
  const int64_t y0 = top + margin * step_y, y1 = bottom - margin * step_y;
  const corvane::Ellipse ellipse((x0 + x1) / 2, (y0 + y1) / 2, x1 - (x0 + x1) / 2, y1 - (y0 + y1) / 2);
  // A step below 1, from an empty or reversed rectangle, would keep the loops from ending. This
  // case returns kOk with no samples, unlike a proper ellipse without skin, so callers have to
  // look at the count as well.
  if (ellipse.IsEmpty() || step_x < 1 || step_y < 1) return kOk;
  const int64_t last = std::min<int64_t>(y1, image->height - 1);
  for (int64_t y = y0; y <= last; y += step_y) {
    // BlockMean reads from two pixels before the point to one behind it; points whose block would
    // leave the image are passed over, here and in the column loop.
    if (y < 2 || y + 1 >= image->height) continue;
    for (int64_t x = x0; x < x1; x += step_x) {
      if (x < 2 || x + 1 >= image->width || !ellipse.Contains(x, y)) continue;
      const uint32_t colour = BlockMean(*image, x, y);
      if (!corvane::IsSkinColour(colour)) continue;
      out->positions[out->count][0] = static_cast<uint16_t>(x);
      out->positions[out->count][1] = static_cast<uint16_t>(y);
      out->colours[out->count++] = colour;
    }
  }
  return out->count > 0 ? 0 : kErrorNoSkinSample;
}

uint32_t BK_RepresentativeColour(TMemHandle memory, const uint32_t* colours, int64_t count) {
  if (colours == nullptr || count < 1) return 0;
  const MemBlock<uint8_t> luma(memory, count);
  if (!luma) return 0;
  // Chroma is counted in bins of four values by its upper six bits, and the answer is the middle
  // of the fullest bin: U = 117 falls into bin 29 and comes out as 118. With equal bins the lowest
  // wins.
  uint16_t u[64] = {}, v[64] = {};
  for (int64_t i = 0; i < count; ++i) {
    luma[i] = static_cast<uint8_t>(colours[i] >> 16);
    ++u[colours[i] >> 10 & 63];
    ++v[colours[i] >> 2 & 63];
  }
  const auto fullest = [](const uint16_t(&bins)[64]) {
    return static_cast<uint32_t>(4 * (std::max_element(bins, bins + 64) - bins) + 2);
  };
  const uint32_t median = static_cast<uint32_t>(BK_SelectMedian(luma.get(), count, kit::kU8));
  return median << 16 | fullest(u) << 8 | fullest(v);
}

Result BK_TrimSampleOutliers(TMemHandle memory, uint32_t reference, BK_SampleList* samples, int64_t) {
  if (samples == nullptr) return kErrorInvalidArgument;
  const int64_t count = samples->count;
  if (count < 1) return kOk;
  const MemBlock<int64_t> distance(memory, count);
  if (!distance) return kErrorNoMemory;
  for (int64_t i = 0; i < count; ++i) distance[i] = corvane::ColourDistance(samples->colours[i], reference);
  BK_SortSamplesByKey(samples, distance.get());

  // The list is sorted by distance now, so `near` ends as the last index within 512. Of 20 samples
  // only the first 18 are looked at; the two farthest don't count as near even if they are within
  // 512.
  const int64_t keep = 9 * count / 10;
  int64_t near = 0;
  for (int64_t i = 0; i < keep; ++i) {
    if (distance[i] <= 512) near = i;
  }
  // Behind the near samples only very bright ones stay.
  int64_t next = near;
  for (int64_t i = near; i < keep; ++i) {
    if (samples->colours[i] >> 16 <= 240) continue;
    samples->colours[next] = samples->colours[i];
    std::copy_n(samples->positions[i], 2, samples->positions[next]);
    ++next;
  }
  samples->count = next + 1;
  return kOk;
}

Result BK_KeepFaceConnectedMask(TMemHandle memory, const BK_Plane* source, BK_Plane* destination,
                                const int32_t face[4]) {
  if (source == nullptr || destination == nullptr || face == nullptr || source->width != destination->width ||
      source->height != destination->height) {
    return kErrorInvalidArgument;
  }
  OwnedPlane open(memory, source->width, source->height);
  if (!open) return kErrorNoMemory;
  const int64_t left = face[0], top = face[1], right = face[2], bottom = face[3];
  const int64_t half_width = (right - left) / 2, half_height = (bottom - top) / 2;
  const int64_t x0 = (left + right) / 2, y0 = (top + bottom) / 2;
  // The square of the radius of a circle round a square with the face's longer side: half sizes of
  // 40 and 50 give 5000, about 70 pixels. Growing cannot leave this circle, because the copy is
  // zero outside it.
  const int64_t reach = 2 * Square(std::max(half_width, half_height));
  for (int64_t y = 0; y < source->height; ++y) {
    const uint8_t* from = source->data + y * source->pitch;
    uint8_t* to = open->data + y * open->pitch;
    for (int64_t x = 0; x < source->width; ++x) {
      to[x] = from[x] > 14 && Square(x - x0) + Square(y - y0) <= reach ? from[x] : 0;
    }
  }
  // The source's pixels have been read by now. The rectangle starts empty at the face's centre and
  // only widens, so it reaches to the centre even when the kept pixels lie beside it.
  BK_PlaneFill(destination, 0);
  const int32_t cx = static_cast<int32_t>(x0), cy = static_cast<int32_t>(y0);
  destination->rect = {cx, cy, cx, cy};

  const int64_t ex = Square(half_width / 2), ey = Square(half_height / 2);
  if (ex < 1 || ey < 1) return kOk;
  // The seed ellipse has half the face's axes; the weights bring its equation to whole numbers.
  // Half sizes of 40 and 60 give ex = 400, ey = 900, limit 230400 and weights 576 and 256: 19
  // pixels beside the centre are inside (207936), 20 are not.
  const int64_t limit = 256 * std::max(ex, ey);
  const int64_t weight_x = ex >= ey ? 256 : limit / ex, weight_y = ex >= ey ? limit / ey : 256;

  const int64_t capacity = std::max<int64_t>(source->width * source->height / 4, 1);
  const MemBlock<uint16_t[2]> stack(memory, capacity);
  if (!stack) return kErrorNoMemory;
  kit::Rect& rect = destination->rect;
  const auto grow = [&](int64_t seed_x, int64_t seed_y) {
    int64_t size = 0;
    const auto push = [&](int64_t x, int64_t y) {
      if (x < 0 || y < 0 || x >= source->width || y >= source->height || open->data[y * open->pitch + x] == 0) return;
      stack[size][0] = static_cast<uint16_t>(x);
      stack[size++][1] = static_cast<uint16_t>(y);
    };
    push(seed_x, seed_y);
    while (size > 0) {
      const int32_t x = stack[--size][0], y = stack[size][1];
      uint8_t& pixel = open->data[y * open->pitch + x];
      // A pixel may have been pushed by several neighbours before its turn. The first visit zeroes
      // it in the copy, which thus also serves as the record of what is done.
      if (pixel == 0) continue;
      destination->data[y * destination->pitch + x] = pixel;
      pixel = 0;
      rect.left = std::min(rect.left, x);
      rect.top = std::min(rect.top, y);
      rect.right = std::max(rect.right, x + 1);
      rect.bottom = std::max(rect.bottom, y + 1);
      // Up to four pushes follow and don't check the stack's end. When it is nearly full the pixel
      // is still kept, but growing doesn't go on from it.
      if (size >= capacity - 4) continue;
      push(x - 1, y);
      push(x + 1, y);
      push(x, y - 1);
      push(x, y + 1);
    }
  };
  const int64_t end_x = std::min(right, source->width), end_y = std::min(bottom, source->height);
  for (int64_t y = std::max<int64_t>(top, 0); y < end_y; ++y) {
    for (int64_t x = std::max<int64_t>(left, 0); x < end_x; ++x) {
      const bool inside = weight_x * Square(x - x0) + weight_y * Square(y - y0) < limit;
      if (inside && open->data[y * open->pitch + x] != 0) grow(x, y);
    }
  }
  // The rectangle is still empty only if no seed was found, since a single kept pixel widens it.
  return rect.left >= rect.right || rect.top >= rect.bottom ? kErrorNoRegion : 0;
}
