/*
 * Copies, fills, converts and blends sample buffers, lightens images, and moves luma, chroma or
 * colour channels between images and separate buffers. The public functions check their arguments
 * before they touch pixels, then work row by row and report a Result. Buffer strides count
 * elements, while the pitches of planes and images count bytes. Image functions reach the samples
 * through the view from kit::PixelsOf, and a view without a layout means an unsupported format.
 */
#include "kit/buffer.h"

#include <algorithm>

#include "imgconv/rows.h"
#include "kit/convert.h"
#include "kit/resize.h"
#include "kit/strips.h"
#include "platform/saturate.h"

namespace {

// Bits 4 to 7 of a code hold the element's size; the shift binds tighter than the mask, so 0x42
// would give 4.
int64_t ElementBytes(uint32_t code) { return code >> 4 & 15; }

bool SameSize(const BK_Buffer& a, const BK_Buffer& b) { return a.width == b.width && a.height == b.height; }

uint8_t* RowOf(const BK_Buffer& buffer, int64_t y) {
  return buffer.data + y * buffer.stride * ElementBytes(buffer.code);
}

}  // namespace

Result BK_CopyBuffer(const BK_Buffer* source, BK_Buffer* destination) {
  if (source == nullptr || destination == nullptr) return kErrorInvalidArgument;
  // Nothing is converted or scaled here, so code and size must agree exactly.
  if (source->code != destination->code || !SameSize(*source, *destination)) return kErrorInvalidArgument;
  const int64_t bytes = ElementBytes(source->code);
  BK_CopyRows(destination->data, destination->stride * bytes, source->data, source->stride * bytes,
              source->width * bytes, source->height);
  return kOk;
}

Result BK_FillBuffer(BK_Buffer* buffer, uint8_t value) {
  if (buffer == nullptr) return kErrorInvalidArgument;
  constexpr uint32_t kCodes[] = {kit::kU8, kit::kS8, kit::kU16, kit::kS16, kit::kU32, kit::kS32, kit::kF32};
  if (std::none_of(kCodes, kCodes + 7, [buffer](uint32_t code) { return code == buffer->code; }))
    return kErrorUnsupportedFormat;
  // The value is set byte by byte, so wider elements repeat it: 1 makes each 16-bit element
  // 0x0101, which is 257.
  for (int64_t y = 0; y < buffer->height; ++y)
    TMemSet(RowOf(*buffer, y), value, buffer->width * ElementBytes(buffer->code));
  return kOk;
}

Result BK_ConvertBufferU8F32(const BK_Buffer* source, BK_Buffer* destination) {
  if (source == nullptr || destination == nullptr || !SameSize(*source, *destination)) return kErrorInvalidArgument;
  for (int64_t y = 0; y < source->height; ++y) {
    if (source->code == kit::kU8 && destination->code == kit::kF32) {
      const uint8_t* from = RowOf(*source, y);
      auto* to = reinterpret_cast<float*>(RowOf(*destination, y));
      // The division runs in double and is narrowed once; 255 becomes exactly 1.
      for (int64_t x = 0; x < source->width; ++x) to[x] = static_cast<float>(from[x] / 255.0);
    } else if (source->code == kit::kF32 && destination->code == kit::kU8) {
      const auto* from = reinterpret_cast<const float*>(RowOf(*source, y));
      uint8_t* to = RowOf(*destination, y);
      // The half added before truncation rounds to nearest: 0.5 gives 127.5 + 0.5 = 128.
      for (int64_t x = 0; x < source->width; ++x)
        to[x] = static_cast<uint8_t>(SaturatingTruncate<uint32_t>(from[x] * 255.0f + 0.5));
    }
  }
  return kOk;
}

// Mixes two 8-bit buffers, with the mask as the weight of a. The mask must cover a's width and
// height.
Result BK_BlendBuffersByMask(const BK_Buffer* a, const BK_Plane* mask, const BK_Buffer* b, BK_Buffer* destination) {
  if (a == nullptr || mask == nullptr || b == nullptr || destination == nullptr) return kErrorInvalidArgument;
  for (const BK_Buffer* other : {b, static_cast<const BK_Buffer*>(destination)})
    if (!SameSize(*a, *other) || a->code != other->code) return kErrorInvalidArgument;
  if (a->code != kit::kU8) return kErrorUnsupportedFormat;
  for (int64_t y = 0; y < a->height; ++y) {
    const uint8_t *from_a = RowOf(*a, y), *from_b = RowOf(*b, y), *weight = mask->data + y * mask->pitch;
    uint8_t* to = RowOf(*destination, y);
    // Weight 0 gives exactly b. Weight 255 still leaves b a share of 1/256: a = 255 over b = 0
    // gives (65025 + 128) >> 8 = 254.
    for (int64_t x = 0; x < a->width; ++x)
      to[x] = static_cast<uint8_t>(((256 - weight[x]) * from_b[x] + weight[x] * from_a[x] + 128) >> 8);
  }
  return kOk;
}

// ---- Lightening ----

namespace {

// The darker a pixel, the more: its reference is what its brightest sample lacks to white.
void LightenPixels(const pixels::View& pixels, const BK_Plane* mask, int32_t strength) {
  const bool grey = pixels.layout->components == 1;
  kit::Strip strip;
  uint8_t reference[kit::kStripPixels];
  for (int64_t y = 0; y < pixels.height; ++y)
    for (int64_t x = 0; x < pixels.width; x += kit::kStripPixels) {
      const int64_t count = std::min(kit::kStripPixels, pixels.width - x);
      kit::LoadStrip(pixels, x, y, count, &strip);
      // For grey all three pointers name the same samples, so one maximum serves both cases.
      const uint8_t *a = strip.samples[0], *b = strip.samples[grey ? 0 : 1], *c = strip.samples[grey ? 0 : 2];
      // Samples 200, 120 and 40 give 255 - 200 = 55. The reference is complete before any sample
      // changes, so all channels of a pixel are lightened by the same one.
      for (int64_t i = 0; i < count; ++i)
        reference[i] = static_cast<uint8_t>(255 - std::max(std::max(a[i], b[i]), c[i]));
      const uint8_t* weights = mask != nullptr ? mask->data + y * mask->pitch + x : nullptr;
      for (int i = 0; i < (grey ? 1 : 3); ++i) kit::LightenRow(reference, weights, strength, count, strip.samples[i]);
      kit::StoreStrip(pixels, x, y, count, strip);
    }
}

}  // namespace

// Lightens the image in place; strength is a percentage, and below 1 nothing happens. A null mask
// means no weights per pixel.
Result BK_BrightenByCurve(TMemHandle memory, const BK_Plane* mask, BK_Image* image, int64_t strength) {
  if (image == nullptr) return kErrorInvalidArgument;
  if (strength < 1) return kOk;
  // Percent becomes 256ths: 50 gives 128, and 100 or more gives 256. Large values are caught
  // before the multiplication, so it cannot overflow.
  const auto weight = static_cast<int32_t>(strength >= 100 ? 256 : 256 * strength / 100);
  OwnedPlane resized;
  // LightenPixels reads the mask at the pixel's own coordinates, so it is first brought to the
  // image's size. The resized plane must outlive the calls below, since mask points into it.
  if (mask != nullptr) {
    resized = OwnedPlane(memory, image->width, image->height);
    if (!resized) return kErrorNoMemory;
    TRY(BK_ResizePlane(memory, nullptr, mask, resized.get(), 2));
    mask = resized.get();
  }
  const pixels::View pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr) return kErrorUnsupportedFormat;
  if (image->format == kKitGrey || image->format == kKitBgr) {
    LightenPixels(pixels, mask, weight);
    return kOk;
  }
  // Other formats take a detour through a BGR copy; the image gets the result only with the last
  // conversion.
  OwnedImage colours(memory, kKitBgr, image->width, image->height);
  if (!colours) return kErrorNoMemory;
  TRY(BK_ConvertImage(image, colours.get()));
  LightenPixels(kit::PixelsOf(*colours), mask, weight);
  return BK_ConvertImage(colours.get(), image);
}

// ---- Luma and chroma out and in ----

namespace {

bool Is420(const pixels::Layout& layout) { return layout.chroma_y == 1; }

}  // namespace

// Direction 1 stores the grey image as the luma; any other value takes the luma out. Interleaved
// formats are copied out, while the 420 layouts hand over their first plane itself.
Result BK_ExchangeLuma(BK_Image* image, BK_Image* grey, int64_t direction, const kit::Margins* margins) {
  if (image == nullptr || grey == nullptr) return kErrorInvalidArgument;
  const pixels::View pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr) return kErrorUnsupportedFormat;
  const uint32_t code = pixels.layout->kit;
  const bool copied = code == kKitYuv || code == kKitYuyv, viewed = Is420(*pixels.layout);
  if (!copied && !viewed && code != kKitGrey) return kErrorUnsupportedFormat;
  if (direction != 1) {
    if (code == kKitGrey) {
      *grey = *image;
    } else if (viewed) {
      const BK_Plane luma = {pixels.plane[0], pixels.pitch[0], pixels.width, pixels.height, {}};
      BK_PlaneAsGrayImage(&luma, grey);
    } else {
      // A copy needs a grey image that already has pixels and is at least as large. The other two
      // branches set up grey themselves.
      if (grey->width < image->width || grey->height < image->height) return kErrorInvalidArgument;
      uint8_t* to = kit::PixelsOf(*grey).plane[0];
      if (to == nullptr) return kErrorInvalidArgument;
      for (int64_t y = 0; y < pixels.height; ++y)
        pixels::LoadRow(pixels, 0, 0, y, 1, pixels.width, to + y * grey->pitch[0]);
    }
    return kOk;
  }
  if (grey->format != kKitGrey || grey->width != image->width || grey->height != image->height)
    return kErrorInvalidArgument;
  const uint8_t* from = kit::PixelsOf(*grey).plane[0];
  if (from == nullptr) return kErrorInvalidArgument;
  // When grey is a view of this image's own luma, its changes are already in place.
  if (from == pixels.plane[0]) return kOk;
  // Rows within the top and bottom margins keep their old luma; negative margins count as 0. Left
  // and right margins play no part here. With 480 rows and margins of 16, rows 16 to 463 are
  // stored.
  const int64_t top = margins != nullptr ? std::max(margins->top, 0) : 0;
  const int64_t bottom = pixels.height - (margins != nullptr ? std::max(margins->bottom, 0) : 0);
  for (int64_t y = top; y < bottom; ++y) pixels::StoreRow(pixels, 0, 0, y, pixels.width, from + y * grey->pitch[0]);
  return kOk;
}

// Direction 1 writes u and v into the image; any other value reads them out. Samples inside the
// margins are left alone in either direction.
Result BK_ExchangeChroma(BK_Image* image, BK_Buffer* u, BK_Buffer* v, int64_t direction, const kit::Margins* margins) {
  if (image == nullptr || u == nullptr || v == nullptr) return kErrorInvalidArgument;
  const pixels::View pixels = kit::PixelsOf(*image);
  if (pixels.layout == nullptr) return kErrorUnsupportedFormat;
  const bool halved = pixels.layout->kit == kKitYuyv;  // has twice the buffers' rows
  if (!halved && !Is420(*pixels.layout)) return kErrorUnsupportedFormat;
  const kit::Margins margin = margins != nullptr ? *margins : kit::Margins{0, 0, 0, 0};
  // Margins are given in image pixels, and chroma has half as many samples each way, so a left
  // margin of 10 skips 5.
  const int64_t left = std::max(margin.left / 2, 0), top = std::max(margin.top / 2, 0);
  // The range ends at the smaller of buffer and image. With u 320 wide, a right margin of 16 and
  // an image 640 wide, it ends at min(320 - 8, 320) = 312. The width comes from u and the height
  // from v, so both buffers need the same size.
  const int64_t right = std::min<int64_t>(u->width - std::max(margin.right / 2, 0), pixels.width / 2);
  const int64_t bottom = std::min<int64_t>(v->height - std::max(margin.bottom / 2, 0), pixels.height / 2);
  const BK_Buffer* buffers[2] = {u, v};
  if (pixels.layout->planes == 2) {
    // If the first chroma component does not start at byte 0, v leads each pair. Swapping the
    // buffers here lets one loop serve both orders.
    const bool v_first = pixels.layout->component[1].offset[0] != 0;
    const BK_Buffer &first = v_first ? *v : *u, &second = v_first ? *u : *v;
    // The test of left against right keeps a negative count from the pair functions when the
    // margins meet.
    for (int64_t y = top; y < bottom && left < right; ++y) {
      uint8_t *pairs = pixels.plane[1] + y * pixels.pitch[1] + 2 * left, *a = first.data + y * first.stride + left,
              *b = second.data + y * second.stride + left;
      if (direction == 1) {
        imgconv::JoinPairs(a, b, pairs, right - left);
      } else {
        imgconv::SplitPairs(pairs, a, b, right - left);
      }
    }
    return kOk;
  }
  for (int c = 0; c < 2; ++c) {
    const pixels::Component& component = pixels.layout->component[c + 1];
    const int64_t step = component.bytes, pitch = pixels.pitch[component.plane];
    for (int64_t y = top; y < bottom; ++y) {
      uint8_t* sample = buffers[c]->data + y * buffers[c]->stride;
      // With halved rows, buffer row y stands for image rows 2y and 2y + 1, and pitch leads from
      // one to the other.
      uint8_t* row = pixels.plane[component.plane] + (halved ? 2 * y : y) * pitch + component.offset[0];
      for (int64_t x = left; x < right; ++x) {
        uint8_t* here = row + x * step;
        if (direction == 1) {
          *here = sample[x];
          // Both image rows get the same sample, so reading them back returns it unchanged.
          if (halved) here[pitch] = sample[x];
        } else {
          // The two rows are averaged, with halves rounded up: 100 and 103 give 204 >> 1 = 102.
          sample[x] = halved ? static_cast<uint8_t>((*here + here[pitch] + 1) >> 1) : *here;
        }
      }
    }
  }
  return kOk;
}

Result BK_SplitChannels(const BK_Image* image, BK_Buffer* first, BK_Buffer* second, BK_Buffer* third) {
  if (image == nullptr || first == nullptr || second == nullptr || third == nullptr) return kErrorInvalidArgument;
  const pixels::View pixels = kit::PixelsOf(*image);
  // SplitTriples takes its input from a single plane, so planar layouts are refused.
  if (pixels.layout == nullptr || pixels.layout->planes != 1 || pixels.layout->row_bytes[0] != 6)
    return kErrorUnsupportedFormat;
  const BK_Buffer* buffers[3] = {first, second, third};
  for (const BK_Buffer* buffer : buffers) {
    if (buffer->width != image->width || buffer->height != image->height || buffer->code != first->code)
      return kErrorInvalidArgument;
  }
  // The loop has shown that all three codes are equal, so testing the first covers the others.
  // Mixed codes are an argument error, a shared but different code a format error.
  if (first->code != kit::kU8) return kErrorUnsupportedFormat;
  for (int64_t y = 0; y < pixels.height; ++y)
    kit::SplitTriples(pixels.plane[0] + y * pixels.pitch[0], pixels.width, RowOf(*first, y), RowOf(*second, y),
                      RowOf(*third, y));
  return kOk;
}
