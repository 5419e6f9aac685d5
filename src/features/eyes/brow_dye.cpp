// Brows in another colour: every hair keeps its light and shadow.
#include <algorithm>

#include "features/eyes/brow_region.h"
#include "features/eyes/eyes.h"
#include "kit/convert.h"
#include "kit/fast_math.h"
#include "kit/tone_curves.h"
#include "platform/outcome.h"
#include "platform/saturate.h"

using eyes::BrowRegion;
using eyes::ColourPair;

namespace {

constexpr VersionInfo kVersion = {0, 1, 1, 7, "BrowDye 1.1.0.7", "2026", "Belvista brow dye"};

struct Colour {
  int32_t y, u, v;
};

// Mean colour where the mask is strongest. False for a brow without hair.
bool CoreOf(const BrowRegion& brow, Colour* out) {
  constexpr int kLeast = 10;
  int64_t histogram[256] = {}, count = 0;
  eyes::ForPairs(brow, [&](const ColourPair& pair) {
    if (pair.weight[0] >= kLeast) ++histogram[pair.weight[0]], ++count;
    return false;
  });
  int threshold = 255;
  for (int64_t above = histogram[255]; threshold > kLeast && 100 * above <= 45 * count;)
    above += histogram[--threshold];
  int64_t y = 0, u = 0, v = 0, core = 0;
  eyes::ForPairs(brow, [&](const ColourPair& pair) {
    if (pair.weight[0] >= threshold) y += pair.y[0], u += pair.u, v += pair.v, ++core;
    return false;
  });
  if (core == 0) return false;
  *out = {static_cast<int32_t>(y / core), static_cast<int32_t>(u / core), static_cast<int32_t>(v / core)};
  return true;
}

struct DyeCurves {
  uint8_t y[256], u[256], v[256];
};

// `colour` has red in its lowest byte.
DyeCurves CurvesFor(uint32_t colour, const Colour& core, int64_t strength) {
  uint32_t yuv;
  BK_RgbToYuv((colour & 255) << 16 | (colour & 0xFF00) | (colour >> 16 & 255), &yuv);
  const int64_t luma_weight = strength / 2, chroma_weight = strength * 4 / 5;
  DyeCurves curves;
  BK_ToneShiftLut(static_cast<uint8_t>(yuv >> 16), static_cast<uint8_t>(core.y), curves.y, luma_weight);
  BK_LinearRampLut(static_cast<uint8_t>(yuv >> 8), curves.u, chroma_weight);
  BK_LinearRampLut(static_cast<uint8_t>(yuv), curves.v, chroma_weight);
  return curves;
}

void BrowDye_Recolor(const BrowRegion& brow, uint32_t colour, int64_t strength) {
  Colour core;
  if (!CoreOf(brow, &core)) return;
  const DyeCurves curves = CurvesFor(colour, core, strength);
  float shares[256];  // pixels of another colour than the brow's core are skin or strands of hair, and take less
  for (int i = 0; i < 256; ++i) shares[i] = i <= 4 ? 1.0f : BK_FastPow(1.0f / static_cast<float>(i), 0.1f);
  eyes::ForPairs(brow, [&](ColourPair& pair) {
    if (pair.weight[0] == 0 && pair.weight[1] == 0) return false;
    const float share = shares[std::max(std::abs(pair.u - core.u), std::abs(pair.v - core.v))];
    uint32_t changed[2];
    for (int i = 0; i < 2; ++i) {
      const uint32_t weight = SaturatingTruncate<uint8_t>(static_cast<float>(pair.weight[i]) * share);
      const uint32_t dyed_yuv =
          static_cast<uint32_t>(curves.y[pair.y[i]] << 16 | curves.u[pair.u] << 8 | curves.v[pair.v]);
      uint32_t from, to, mixed = 0;
      BK_YuvToRgb(pair.Yuv(i), &from);
      BK_YuvToRgb(dyed_yuv, &to);
      for (int shift = 0; shift < 24; shift += 8)
        mixed |= ((from >> shift & 255) * (255 - weight) + (to >> shift & 255) * weight) / 255 << shift;
      BK_RgbToYuv(mixed, &changed[i]);
    }
    for (int i = 0; i < 2; ++i) pair.y[i] = static_cast<uint8_t>(changed[i] >> 16);
    pair.u = static_cast<uint8_t>(((changed[0] >> 8 & 255) + (changed[1] >> 8 & 255) + 1) >> 1);
    pair.v = static_cast<uint8_t>(((changed[0] & 255) + (changed[1] & 255) + 1) >> 1);
    return true;
  });
}

}  // namespace

const VersionInfo* BrowDye_GetVersion() { return &kVersion; }

Result BrowDye_SetParams(CorvaneContext* context, const uint32_t* colours, const int64_t* levels) {
  if (context == nullptr) return kErrorInvalidArgument;
  context->settings.Of<BrowDyeParams>() = {colours, levels};
  return kOk;
}

Result BrowDye_Process(CorvaneContext* context, const EngineImage* image) {
  if (context == nullptr || image == nullptr) return kErrorInvalidArgument;
  const BrowDyeParams& params = context->settings.Of<BrowDyeParams>();
  if (params.colours == nullptr || params.levels == nullptr) return kErrorInvalidArgument;
  BK_Image frame;
  TRY(eyes::OpenFrame(image, image, &frame));
  Outcome outcome;
  eyes::ForFaces(*context, [&](int64_t face) {
    const int64_t strength = 255 * corvane::PercentOf(params.levels, face) / 100;
    if (strength < 1) return;
    outcome.Add(eyes::ChangeBrows(*context, frame, face, [&](const BrowRegion& brow) {
      BrowDye_Recolor(brow, params.colours[face], strength);
      return Result(kOk);
    }));
  });
  return outcome.result();
}
