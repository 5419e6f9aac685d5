// Pictures by whole factors.
#include <algorithm>

#include "kit/convert.h"
#include "kit/resize.h"
#include "kit/strips.h"

namespace {

// Also the length of the buffers on the stack, so no row call may ask for more.
constexpr int64_t kStrip = kit::kStripPixels;  // destination pixels at a time

// The mean of `step_x` x `step_y` pixels for each of `count` ones.
void MeanRow(const pixels::View& from, int component, int64_t x, int64_t y, int64_t step_x, int64_t step_y,
             int64_t count, uint8_t* out) {
  uint8_t samples[kStrip];
  // Adds up one sample of every block at a time: each LoadRow starts at another offset within the
  // block and jumps by `step_x`, so after step_x * step_y loads each sum covers its whole block.
  int64_t sums[kStrip] = {};
  for (int64_t j = 0; j < step_y; ++j)
    for (int64_t i = 0; i < step_x; ++i) {
      pixels::LoadRow(from, component, x + i, y + j, step_x, count, samples);
      for (int64_t k = 0; k < count; ++k) sums[k] += samples[k];
    }
  // The fraction is dropped: 10, 11, 12 and 14 sum to 47, and 47 / 4 gives 11.
  for (int64_t k = 0; k < count; ++k) out[k] = static_cast<uint8_t>(sums[k] / (step_x * step_y));
}

// Into kKitYuv.
void ScaleToYuv(const pixels::View& from, const pixels::View& to, int64_t step_x, int64_t step_y) {
  // These two layouts get block means; the other YUV sources give the top left pixel of each
  // block.
  const bool averaged = from.layout->kit == kKitUyvy || from.layout->kit == kKitYvyuTurned;
  const bool colours = !from.layout->yuv;
  uint8_t samples[kStrip];
  for (int64_t y = 0; y < to.height; ++y)
    for (int64_t x = 0; x < to.width; x += kStrip) {
      const int64_t count = std::min(kStrip, to.width - x);
      if (colours) {
        for (int64_t i = x; i < x + count; ++i) {
          uint32_t rgb = pixels::ReadPixel(from, i * step_x, y * step_y), yuv;
          // BK_RgbToYuv wants red in bits 16 to 23, so the outer bytes change places: 0x112233
          // becomes 0x332211.
          if (from.layout->blue_first) rgb = (rgb & 255) << 16 | (rgb & 0xFF00) | rgb >> 16;
          BK_RgbToYuv(rgb, &yuv);
          pixels::WritePixel(to, i, y, yuv);
        }
        continue;
      }
      // At full size there is nothing to average or skip, and all three components go through one
      // strip.
      if (step_x == 1 && step_y == 1) {
        kit::Strip strip;
        kit::LoadStrip(from, x, y, count, &strip);
        kit::StoreStrip(to, x, y, count, strip);
        continue;
      }
      for (int c = 0; c < 3; ++c) {
        if (averaged) {
          MeanRow(from, c, x * step_x, y * step_y, step_x, step_y, count, samples);
        } else {
          pixels::LoadRow(from, c, x * step_x, y * step_y, step_x, count, samples);
        }
        pixels::StoreRow(to, c, x, y, count, samples);
      }
    }
}

// kKitYuyv at its own format: two pixels share the mean of their chroma.
void ScaleYuyv(const pixels::View& from, const pixels::View& to, int64_t step_x, int64_t step_y) {
  // Luma and chroma are averaged separately, since a chroma sample stands for two destination
  // pixels.
  uint8_t samples[kStrip];
  for (int64_t y = 0; y < to.height; ++y)
    for (int64_t x = 0; x < to.width; x += kStrip) {
      const int64_t count = std::min(kStrip, to.width - x);
      MeanRow(from, 0, x * step_x, y * step_y, step_x, step_y, count, samples);
      pixels::StoreRow(to, 0, x, y, count, samples);
      for (int c = 1; c < 3; ++c) {
        // LoadRow takes columns in picture pixels, hence the double step, while StoreRow below
        // counts chroma samples, hence x / 2. At factors 3 and 2 each chroma value is the mean of
        // 6 x 2 loads. `kStrip` has to be even for x / 2 to continue where the last strip ended.
        MeanRow(from, c, x * step_x, y * step_y, 2 * step_x, step_y, count / 2, samples);
        pixels::StoreRow(to, c, x / 2, y, count / 2, samples);
      }
    }
}

// Pixel by pixel: where chroma is shared, the last pixel of a block leaves its own.
void ScaleSample(const pixels::View& from, const pixels::View& to, int64_t step_x, int64_t step_y) {
  const pixels::Layout& layout = *to.layout;
  // The shifts give the destination pixels that share a chroma sample: 2 x 2 for 4:2:0, 2 x 1 for
  // 4:2:2.
  const int64_t block_x = 1 << layout.chroma_x, block_y = 1 << layout.chroma_y;
  kit::Strip strip;
  uint8_t samples[kStrip];
  for (int64_t y = 0; y < to.height; ++y)
    for (int64_t x = 0; x < to.width; x += kStrip) {
      const int64_t count = std::min(kStrip, to.width - x);
      // Shortcut for full size that loads all components at once; it picks the same chroma pixels
      // as the general way below.
      if (step_x == 1 && step_y == 1 && block_x == 2 && layout.components == 3) {
        kit::LoadStrip(from, x, y, count, &strip);
        // Chroma is written once for each block, on its last row. With 4:2:0, row 0 stores luma
        // alone and row 1 stores luma and the chroma of both.
        if (y % block_y == block_y - 1) {
          kit::SharedChroma chroma;
          for (int64_t i = 0; i < count / 2; ++i) {
            // The odd index is the right pixel of each pair.
            chroma.u[i] = strip.samples[1][2 * i + 1];
            chroma.v[i] = strip.samples[2][2 * i + 1];
          }
          kit::StoreShared(to, x, y, count, strip.samples[0], chroma);
        } else {
          pixels::StoreRow(to, 0, x, y, count, strip.samples[0]);
        }
        continue;
      }
      pixels::LoadRow(from, 0, x * step_x, y * step_y, step_x, count, samples);
      pixels::StoreRow(to, 0, x, y, count, samples);
      // Grey destinations are done after luma, and so are rows that do not end a block.
      if (layout.components == 1 || y % block_y != block_y - 1) continue;
      for (int c = 1; c < 3; ++c) {
        // For 4:2:0 at factors 2 and 2, destination row 1 reads source row 2 at columns 2, 6, 10
        // and so on, which belong to destination pixels 1, 3, 5, and stores them in chroma row 0.
        pixels::LoadRow(from, c, (x + block_x - 1) * step_x, y * step_y, block_x * step_x, count / block_x, samples);
        pixels::StoreRow(to, c, x / block_x, y / block_y, count / block_x, samples);
      }
    }
}

}  // namespace

// Gives no result code: null images, factors below 1 and formats without a layout leave the
// destination untouched.
void BK_DownscaleImage(const BK_Image* source, BK_Image* destination, int64_t factor_x, int64_t factor_y) {
  if (source == nullptr || destination == nullptr || factor_x < 1 || factor_y < 1) return;
  const pixels::View from = kit::PixelsOf(*source);
  pixels::View to = kit::PixelsOf(*destination);
  if (from.layout == nullptr || to.layout == nullptr) return;
  // Cut to what the source can fill: 150 columns at factor 2 fill 75 of a destination 100 wide,
  // and the rest keeps its pixels.
  to.width = std::min(to.width, from.width / factor_x);
  to.height = std::min(to.height, from.height / factor_y);
  const uint32_t source_code = from.layout->kit, destination_code = to.layout->kit;
  // Must be tested first: this pair would also meet the condition for ScaleSample, which takes
  // single pixels instead of means.
  if (source_code == kKitYuyv && destination_code == kKitYuyv) {
    if (factor_x == 1 && factor_y == 1) {
      static_cast<void>(BK_CopyImage(source, destination));  // of one format
    } else {
      ScaleYuyv(from, to, factor_x, factor_y);
    }
  } else if (destination_code == kKitYuv && from.layout->components != 1) {
    // One-component sources are kept out of here and reach the pixel loop at the end.
    ScaleToYuv(from, to, factor_x, factor_y);
  } else if (from.layout->yuv == to.layout->yuv && from.layout->blue_first == to.layout->blue_first &&
             from.layout->components >= to.layout->components && to.layout->components != 0) {
    // Components are copied unchanged, so both sides must agree on YUV or RGB and on the byte
    // order, and the source must have every component the destination needs.
    ScaleSample(from, to, factor_x, factor_y);
  } else {
    // The remaining pairs take the top left pixel of each block, and its value goes from ReadPixel
    // to WritePixel with no colour conversion in between.
    for (int64_t y = 0; y < to.height; ++y)
      for (int64_t x = 0; x < to.width; ++x)
        pixels::WritePixel(to, x, y, pixels::ReadPixel(from, x * factor_x, y * factor_y));
  }
}
