#include "features/skin/tone/yuv_tables.h"

#include "kit/layout.h"
#include "kit/resize.h"

namespace {

struct Samples {
  uint8_t* first;
  int64_t step;  // bytes between samples of a row
};

Samples RowOf(const pixels::View& pixels, int component, int64_t y) {
  const pixels::Component& c = pixels.layout->component[component];
  uint8_t* row = pixels.plane[c.plane] + y * pixels.pitch[c.plane];
  // Luma of packed 4:2:2 has two samples in a period, everything else one.
  const int64_t per_period = component == 0 ? c.period : 1;
  return {row + c.offset[0], c.bytes / per_period};
}

void Apply(const Samples& samples, int64_t count, const uint8_t table[256], const uint8_t* mask, int mask_shift) {
  uint8_t* p = samples.first;
  if (mask == nullptr) {
    for (int64_t x = 0; x < count; ++x, p += samples.step) *p = table[*p];
    return;
  }
  for (int64_t x = 0; x < count; ++x, p += samples.step) {
    const int32_t m = mask[x >> mask_shift];
    *p = static_cast<uint8_t>((*p * (256 - m) + m * table[*p]) >> 8);
  }
}

}  // namespace

Result skin_tone::ApplyYuvTables(TMemHandle memory, BK_ThreadPool* pool, const SkinToneYuvTables& tables,
                                 const BK_Plane* mask, const BK_Image& frame) {
  if (frame.format != kKitYuyv && frame.format != kKitNv21 && frame.format != kKitNv12 && frame.format != kKitI420)
    return kErrorUnsupportedFormat;
  const pixels::View pixels = kit::PixelsOf(frame);
  OwnedPlane half;  // a weight for every 2 x 2 pixels
  if (mask != nullptr) {
    half = OwnedPlane(memory, frame.width / 2, frame.height / 2);
    if (!half) return kErrorNoMemory;
    TRY(BK_PlaneResizeBilinear(memory, mask, half.get()));
  }
  const int chroma_shift = pixels.layout->chroma_y;
  return kit::RunStripes(pool, frame.height, 2, [&](int64_t, int64_t top, int64_t bottom) -> Result {
    for (int64_t y = top; y < bottom; ++y) {
      const uint8_t* weights = half ? half->data + (y >> 1) * half->pitch : nullptr;
      Apply(RowOf(pixels, 0, y), frame.width, tables.y, weights, 1);
      if (chroma_shift == 1 && (y & 1) != 0) continue;
      Apply(RowOf(pixels, 1, y >> chroma_shift), frame.width / 2, tables.u, weights, 0);
      Apply(RowOf(pixels, 2, y >> chroma_shift), frame.width / 2, tables.v, weights, 0);
    }
    return kOk;
  });
}
