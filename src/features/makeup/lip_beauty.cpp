// Lips that keep their own red, fuller or calmer.
//
// Two soft masks carry it: one for the tone, drawn in to what is redder than its surroundings, and one for the
// saturation. Both then follow the edges of the picture, so that nothing shows where lips end.
#include <algorithm>
#include <array>
#include <cmath>

#include "features/makeup/lips.h"
#include "features/makeup/makeup.h"
#include "kit/fast_math.h"
#include "kit/guided_filter.h"
#include "kit/rows.h"
#include "kit/strips.h"
#include "kit/tone_curves.h"
#include "makeup/lip_highlight.h"
#include "pixels/view.h"
#include "platform/saturate.h"

namespace makeup {
namespace {

constexpr int64_t kFullLevel = 100;

// ---- Which pixels are lips ----------------------------------------------------------------------------------------

struct FrameKind {
  uint32_t format;
  int block;               // redness is measured once for block x block pixels
  bool spares_red_chroma;  // what is very red already takes less
};
constexpr FrameKind kFrameKinds[] = {
    {MK_FMT_NV21, 2, true}, {MK_FMT_NV12, 2, true}, {MK_FMT_YUYV, 1, true}, {MK_FMT_I420, 1, false}};

using Table = std::array<uint8_t, 256>;

Table RedChromaTable() {
  Table table;
  for (int v = 0; v < 256; ++v) {
    const float share = static_cast<float>(std::max(195 - v, 0)) / 30;
    table[v] = v < 165 ? 255 : SaturatingTruncate<uint8_t>(235 * BK_FastPow(share, 1.5f) + 20);
  }
  return table;
}

// One sample for each block of a mask's rectangle.
struct Redness {
  Redness(TMemHandle memory, const MkRect& rect, int block_size)
      : block(block_size),
        columns((rect.right - rect.left + block - 1) / block),
        rows((rect.bottom - rect.top + block - 1) / block),
        values(memory, columns * rows) {}

  int64_t block, columns, rows;
  MemBlock<uint8_t> values;
};

// The weight of each redness: 0 up to the mean around the lips, 255 from the mean of the lips on.
Table WeightsOfRedness(const Redness& redness, const MkMask& mask) {
  constexpr int kInside = 19, kGreyLips = 16;
  struct {
    int64_t sum = 0, count = 1;
    int64_t mean() const { return sum / count; }
  } lips, around;
  for (int64_t row = 0; row < redness.rows; ++row)
    for (int64_t i = 0; i < redness.columns; ++i) {
      auto& part = mask.data[row * redness.block * mask.pitch + i * redness.block] > kInside ? lips : around;
      part.sum += redness.values[row * redness.columns + i];
      ++part.count;
    }
  Table weights;
  const int64_t inside = lips.mean(), outside = around.mean();
  // Lips without colour come from a black-and-white photo, which stays one.
  weights.fill(inside < kGreyLips ? 0 : 255);
  if (inside < kGreyLips || inside <= outside) return weights;
  const int64_t slope = (1 << 20) / (inside - outside);
  for (int64_t s = 0; s < inside; ++s)
    weights[s] = s <= outside ? 0 : static_cast<uint8_t>(slope * (s - outside) >> 12);
  return weights;
}

Result KeepWhatIsRed(TMemHandle memory, const pixels::View& frame, const FrameKind& kind, MkMask* mask) {
  Redness redness(memory, mask->rect, kind.block);
  MemBlock<uint8_t> work(memory, 6 * redness.columns);
  if (!redness.values || !work) return kErrorNoMemory;
  for (int64_t row = 0; row < redness.rows; ++row)
    LoadRedness(frame, mask->rect.left, mask->rect.top + row * kind.block, kind.block, redness.columns, work.get(),
                redness.values.get() + row * redness.columns);
  const Table weights = WeightsOfRedness(redness, *mask);
  if (std::all_of(weights.begin(), weights.end(), [](uint8_t weight) { return weight == 255; })) return kOk;
  static const Table kRedChroma = RedChromaTable();
  const int64_t width = mask->rect.right - mask->rect.left, height = mask->rect.bottom - mask->rect.top;
  for (int64_t row = 0; row < redness.rows; ++row) {
    uint8_t *const of_row = work.get(), *const v = of_row + redness.columns;
    LoadRow(frame, 2, mask->rect.left, mask->rect.top + row * kind.block, kind.block, redness.columns, v);
    for (int64_t i = 0; i < redness.columns; ++i) {
      const int weight = weights[redness.values[row * redness.columns + i]];
      of_row[i] = static_cast<uint8_t>(kind.spares_red_chroma ? weight * kRedChroma[v[i]] >> 8 : weight);
    }
    for (int64_t y = row * kind.block; y < std::min((row + 1) * kind.block, height); ++y) {
      uint8_t* const values = mask->data + y * mask->pitch;
      for (int64_t x = 0; x < width; ++x)
        values[x] = static_cast<uint8_t>(values[x] * of_row[kind.block == 2 ? x / 2 : x] >> 8);
    }
  }
  return kOk;
}

// ---- Masks that follow the picture --------------------------------------------------------------------------------

struct FilterSizes {
  int32_t tone_radius, saturation_radius, factor;
};

FilterSizes SizesFor(int64_t width, int64_t height) {
  const auto diagonal = static_cast<int32_t>(std::sqrt(static_cast<double>(width * width + height * height)));
  const int32_t size = (diagonal / 64 + 1) & ~1;
  const int32_t saturation_radius = std::clamp(diagonal / 48, 2, 24);
  if (size < 2) return {2, saturation_radius, 1};
  if (size > 8) return {8, saturation_radius, 4};
  return {size, saturation_radius, std::max(size / 2 & ~1, 1)};
}

BK_Image GreyView(uint8_t* data, int64_t pitch, int64_t width, int64_t height) {
  BK_Plane plane = {data, pitch, width, height, {}};
  BK_Image image = {};
  BK_PlaneAsGrayImage(&plane, &image);
  return image;
}

Result FollowEdges(TMemHandle memory, const pixels::View& frame, MkMask* tone, MkMask* saturation) {
  const MkRect& rect = tone->rect;
  const int64_t width = rect.right - rect.left, height = rect.bottom - rect.top;
  OwnedPlane luma(memory, width, height);
  if (!luma) return kErrorNoMemory;
  for (int64_t y = 0; y < height; ++y)
    LoadRow(frame, 0, rect.left, rect.top + y, 1, width, luma->data + y * luma->pitch);
  const BK_Image guide = GreyView(luma->data, luma->pitch, width, height);
  const FilterSizes sizes = SizesFor(width, height);
  const auto filter = [&](MkMask* mask, int32_t radius, float eps) {
    BK_Image values = GreyView(mask->data, mask->pitch, width, height);
    return BK_GuidedFilter(memory, &guide, &values, &values, radius, sizes.factor, eps);
  };
  TRY(filter(tone, sizes.tone_radius, 800));
  return filter(saturation, sizes.saturation_radius, 1000);
}

// ---- Colours ------------------------------------------------------------------------------------------------------

struct Curves {
  uint8_t channels[3][256];  // red, green, blue
};

Result BuildCurves(TMemHandle memory, Curves* out) {
  constexpr uint32_t kMiddles[3] = {150, 120, 116};
  for (int i = 0; i < 3; ++i) {
    const uint32_t points[3][2] = {{0, 0}, {128, kMiddles[i]}, {255, 255}};
    TRY(BK_SplineLut(memory, points, 3, out->channels[i]));
  }
  // Blue's curve darkens all three channels first.
  for (int i = 0; i < 2; ++i) {
    Table both;
    for (int v = 0; v < 256; ++v) both[v] = out->channels[i][out->channels[2][v]];
    std::copy(both.begin(), both.end(), out->channels[i]);
  }
  return kOk;
}

struct Weights {  // in 256ths, for each pixel of a strip
  int16_t tone[kit::kStripPixels], saturation[kit::kStripPixels];
};

void Enrich(const Weights& weights, const Curves& curves, int64_t count, kit::Strip* rgb) {
  int16_t luma[kit::kStripPixels];
  const uint8_t *r = rgb->samples[0], *g = rgb->samples[1], *b = rgb->samples[2];
  for (int64_t x = 0; x < count; ++x)
    luma[x] = static_cast<int16_t>((9798 * r[x] + 19235 * g[x] + 3736 * b[x] + 16384) >> 15);
  for (int i = 0; i < 3; ++i) {
    uint8_t *const channel = rgb->samples[i], curved[kit::kStripPixels];
    for (int64_t x = 0; x < count; ++x) {
      const int value = channel[x] + ((channel[x] - luma[x]) * weights.saturation[x] >> 8);
      channel[x] = Byte(value);
    }
    for (int64_t x = 0; x < count; ++x) curved[x] = curves.channels[i][channel[x]];
    for (int64_t x = 0; x < count; ++x) {
      const int tone = weights.tone[x];
      channel[x] = static_cast<uint8_t>((channel[x] * (256 - tone) + curved[x] * tone + 128) >> 8);
    }
  }
}

class Painter {
 public:
  Painter(const pixels::View& frame, const Curves& curves, int64_t tone, int64_t saturation)
      : frame_(frame), curves_(curves), tone_(tone), saturation_(saturation) {}

  // Pixels x to x + count of a row, both even; `tone` and `saturation` are the masks there.
  void Paint(int64_t x, int64_t y, int64_t count, const uint8_t* tone, const uint8_t* saturation) {
    if (!SetWeights(count, tone, saturation)) return;
    kit::SharedChroma chroma;
    uint8_t luma[kit::kStripPixels];
    if (!kit::LoadShared(frame_, x, y, count, luma, &chroma)) return;
    kit::Strip strip;
    std::copy_n(luma, count, strip.samples[0]);
    kit::YuvToRgb(chroma, count, &strip);
    Enrich(weights_, curves_, count, &strip);
    kit::RgbToYuv(&strip, count);
    for (int64_t i = 0; i < count; i += 2) {
      if (!touched_[i / 2]) continue;
      std::copy_n(strip.samples[0] + i, 2, luma + i);
      chroma.u[i / 2] = static_cast<uint8_t>((strip.samples[1][i] + strip.samples[1][i + 1]) >> 1);
      chroma.v[i / 2] = static_cast<uint8_t>((strip.samples[2][i] + strip.samples[2][i + 1]) >> 1);
    }
    // Both rows of a 4:2:0 block start from the chroma that the frame had; the lower one decides.
    if (frame_.layout->chroma_y == 0 || y % 2 == 1)
      kit::StoreShared(frame_, x, y, count, luma, chroma);
    else
      StoreRow(frame_, 0, x, y, count, luma);
  }

 private:
  // False when no pair has any weight. Pairs without weight keep their bytes.
  bool SetWeights(int64_t count, const uint8_t* tone, const uint8_t* saturation) {
    for (int64_t i = 0; i < count; ++i) {
      weights_.tone[i] = static_cast<int16_t>(tone[i] * tone_ >> 8);
      weights_.saturation[i] = static_cast<int16_t>(saturation[i] * saturation_ >> 8);
    }
    int any = 0;
    for (int64_t i = 0; i < count / 2; ++i) {
      touched_[i] = (weights_.tone[2 * i] | weights_.tone[2 * i + 1] | weights_.saturation[2 * i] |
                     weights_.saturation[2 * i + 1]) != 0;
      any |= touched_[i];
    }
    return any != 0;
  }

  const pixels::View& frame_;
  const Curves& curves_;
  const int64_t tone_, saturation_;
  Weights weights_;
  bool touched_[kit::kStripPixels / 2];
};

Result Paint(TMemHandle memory, const pixels::View& frame, const MkMask& tone, const MkMask& saturation,
             int64_t tone_strength, int64_t saturation_strength) {
  Curves curves;
  TRY(BuildCurves(memory, &curves));
  Painter painter(frame, curves, tone_strength, saturation_strength);
  const MkRect& rect = tone.rect;
  const int64_t left = (rect.left + 1) & ~1, right = rect.right & ~1;
  for (int64_t y = (rect.top + 1) & ~1; y < (rect.bottom & ~1); ++y)
    for (int64_t x = left; x < right; x += kit::kStripPixels) {
      const int64_t at = x - rect.left, row = y - rect.top;
      painter.Paint(x, y, std::min(right - x, kit::kStripPixels), tone.data + row * tone.pitch + at,
                    saturation.data + row * saturation.pitch + at);
    }
  return kOk;
}

Result BeautifyLips(MakeupContext* context, const MkImage& frame, int64_t tone_level, int64_t saturation_level) {
  const FrameKind* const kind = std::find_if(std::begin(kFrameKinds), std::end(kFrameKinds),
                                             [&](const FrameKind& row) { return row.format == frame.format; });
  if (kind == std::end(kFrameKinds)) return kErrorUnsupportedFormat;
  const pixels::View view = kit::PixelsOf(frame);
  if (view.layout == nullptr) return kErrorInvalidArgument;
  OwnedMask tone;
  TRY(CopyLipMask(context, frame, &tone));
  if (!tone) return kErrorInvalidArgument;
  OwnedMask saturation(context->mem, &tone->rect);
  if (!saturation) return kErrorNoMemory;
  MK_CopyMaskOverlap(tone.get(), saturation.get());
  TRY(KeepWhatIsRed(context->mem, view, *kind, tone.get()));
  TRY(FollowEdges(context->mem, view, tone.get(), saturation.get()));
  const float share = static_cast<float>(std::clamp<int64_t>(tone_level, 0, kFullLevel)) / kFullLevel;
  const auto tone_strength = SaturatingTruncate<int64_t>(255 * BK_FastPow(share, 0.75f));
  return Paint(context->mem, view, *tone, *saturation, tone_strength, std::clamp<int64_t>(saturation_level, -256, 256));
}

}  // namespace
}  // namespace makeup

const VersionInfo* Lip_GetLipBeautyVersion() {
  static constexpr VersionInfo kVersion = {0, 1, 2, 2, "LipBeauty 1.2.0.2", "2026", "Belvista lip beauty"};
  return &kVersion;
}

Result Lip_SetBeautyLevels(MakeupContext* context, int64_t level, int64_t second_level) {
  if (context == nullptr) return kErrorInvalidArgument;
  context->lips.lipToneLevel = level;
  context->lips.lipSaturationLevel = second_level;
  return kOk;
}

Result Lip_ProcessLipBeauty(MakeupContext* context, ImageDesc* image) {
  if (context == nullptr || image == nullptr) return kErrorInvalidArgument;
  const int64_t tone = context->lips.lipToneLevel, saturation = context->lips.lipSaturationLevel;
  if (tone <= 0 && saturation == 0) return kOk;
  if (context->mouthKind == 0) return kErrorNoFaceSet;
  return makeup::BeautifyLips(context, MK_ToInternalImage(image), tone, saturation);
}
