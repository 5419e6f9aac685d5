#include "features/gloss/blend.h"

#include <cmath>
#include <cstring>

#include "kit/resize.h"
#include "kit/strips.h"
#include "kit/tone_curves.h"

namespace gloss {
namespace {

using kit::kStripPixels;

constexpr int64_t kBandRows = 32;  // enlarged at a time
// Looked at and painted at a time. Half of a face has no light: the shorter the piece, the less of that is converted.
constexpr int64_t kPiecePixels = 128;
static_assert(kPiecePixels <= kStripPixels);

// Strengths are in 256ths.
struct Row {
  const uint8_t* weight;         // strength * plane 0
  const uint8_t* const* planes;  // enlarged
  const int32_t* strength;
  const uint8_t* curve;
  const uint8_t* luma;  // before
  int64_t count;
};

uint8_t Clamped(int32_t value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

// Looks all samples up first, so that the loops that mix them become vectors.
void LookUp(const uint8_t* curve, const uint8_t* samples, int64_t count, uint8_t* out) {
  for (int64_t x = 0; x < count; ++x) out[x] = curve[samples[x]];
}

// ---- Luma ----

void ShadeLuma(const Row& row, uint8_t* luma) {
  const int32_t strength = row.strength[0];
  for (int64_t x = 0; x < row.count; ++x) {
    const int32_t y = row.luma[x], shaded = (255 - row.planes[0][x]) * y / 255;
    luma[x] = static_cast<uint8_t>((strength * shaded + (256 - strength) * y) >> 8);
  }
}

void GlowLuma(const Row& row, uint8_t* luma) {
  uint8_t lit[kStripPixels];
  LookUp(row.curve, row.luma, row.count, lit);
  for (int64_t x = 0; x < row.count; ++x) {
    const auto weight = static_cast<uint16_t>(row.weight[x] * 2 / 5);
    luma[x] = static_cast<uint8_t>(static_cast<uint16_t>((256 - weight) * row.luma[x] + weight * lit[x]) >> 8);
  }
}

// ---- Colours ----

void GlowColours(const Row& row, kit::Strip* colours) {
  uint8_t lit[kStripPixels];
  for (auto& samples : colours->samples) {
    LookUp(row.curve, samples, row.count, lit);
    for (int64_t x = 0; x < row.count; ++x) {
      const uint16_t weight = row.weight[x];
      samples[x] = static_cast<uint8_t>(static_cast<uint16_t>((256 - weight) * samples[x] + weight * lit[x]) >> 8);
    }
  }
}

void ShineColours(const Row& row, kit::Strip* colours) {
  uint8_t lit[kStripPixels];
  const int32_t strength = row.strength[0];
  for (auto& samples : colours->samples) {
    LookUp(row.curve, samples, row.count, lit);
    for (int64_t x = 0; x < row.count; ++x) {
      const int32_t c = samples[x], m = row.planes[0][x];
      const int32_t mixed = ((255 - m) * c + (m + 1) * lit[x]) >> 8;
      samples[x] = static_cast<uint8_t>(((256 - strength) * c + strength * mixed) >> 8);
    }
  }
}

void ShadeTowardsColour(const Row& row, kit::Strip* colours) {
  for (int i = 0; i < 3; ++i) {
    uint8_t* samples = colours->samples[i];
    const uint8_t* layer = row.planes[3 - i];
    for (int64_t x = 0; x < row.count; ++x)
      samples[x] = Clamped(samples[x] + (((layer[x] - samples[x]) * row.planes[0][x] * row.strength[0]) >> 16));
  }
}

void ShineTowardsColour(const Row& row, kit::Strip* colours) {
  const int32_t strength = row.strength[0];
  for (int64_t x = 0; x < row.count; ++x) {
    const int32_t mean = (row.planes[1][x] + row.planes[2][x] + row.planes[3][x]) / 3;
    const int32_t weight =
        row.planes[0][x] * ((255 - mean) * strength / 765 + ((row.luma[x] * strength * (mean + 255)) >> 16));
    for (int i = 0; i < 3; ++i) {
      const int32_t c = colours->samples[i][x], m = row.planes[3 - i][x];
      const int32_t lit = std::min(c * m / (256 - m + c), 255);
      colours->samples[i][x] = Clamped(c - ((weight * (c - lit)) >> 16));
    }
  }
}

int32_t SoftLight(int32_t c, int32_t a) {
  if (a <= 128) return (255 - 2 * a) * c * c / (255 * 255) + ((a * c) >> 7);
  const float root = std::sqrt(static_cast<float>(c) / 255.0f);
  return static_cast<int32_t>(root * static_cast<float>(2 * a - 255) + static_cast<float>(((255 - a) * c) >> 7));
}
int32_t HardLight(int32_t c, int32_t a) { return a <= 128 ? (c * a) >> 7 : 255 - (((255 - c) * (255 - a)) >> 7); }
int32_t VividLight(int32_t c, int32_t a) {
  if (a == 0) return c;
  return a <= 128 ? c - (255 - c) * (256 - 2 * a) / (2 * a) : c + c * (2 * a - 256) / (511 - 2 * a);
}

void TextureColours(const Row& row, kit::Strip* colours) {
  constexpr struct {
    int32_t (*blend)(int32_t c, int32_t a);
    int32_t tenths;
  } kStages[3] = {{SoftLight, 2}, {HardLight, 3}, {VividLight, 4}};
  for (auto& samples : colours->samples) {
    for (int64_t x = 0; x < row.count; ++x) {
      int32_t c = samples[x];
      for (int i = 0; i < 3; ++i) {
        const int32_t weight = ((row.strength[i] * row.planes[0][x]) >> 8) * kStages[i].tenths / 10;
        c = (Clamped(kStages[i].blend(c, row.planes[1][x])) * weight + (256 - weight) * c) >> 8;
      }
      samples[x] = static_cast<uint8_t>(c);
    }
  }
}

// What a light does: to colours, to luma, or to both apart. Luma without a rule follows the colours.
struct Rule {
  int planes;
  void (*colours)(const Row& row, kit::Strip* colours);
  void (*luma)(const Row& row, uint8_t* luma);
};
constexpr Rule kRules[] = {
    {1, nullptr, ShadeLuma},          {1, ShineColours, nullptr},       {1, GlowColours, GlowLuma},
    {4, ShadeTowardsColour, nullptr}, {4, ShineTowardsColour, nullptr}, {2, TextureColours, nullptr},
};

// ---- Rows ----

class Painter {
 public:
  Painter(const pixels::View& picture, const Canvas& canvas, const LightLayer& layer, const uint8_t* curve)
      : picture_(picture), canvas_(canvas), layer_(layer), rule_(kRules[static_cast<int>(layer.light)]), curve_(curve) {
    const int32_t scale = canvas.scale;
    // What is left over at the picture's edge belongs to the last working pixel.
    const auto end = [scale](int32_t at, int64_t size) {
      return (at == size / scale ? size : int64_t{at} * scale) & ~int64_t{1};
    };
    left_ = int64_t{canvas.place.left} * scale;
    top_ = int64_t{canvas.place.top} * scale;
    width_ = end(canvas.place.right, picture.width) - left_;
    height_ = end(canvas.place.bottom, picture.height) - top_;
    for (int i = 0; i < 3; ++i) {
      strength_[i] = static_cast<int32_t>(layer.levels[i] * 256 / 100);
      strongest_ = std::max(strongest_, strength_[i]);
    }
  }

  int64_t height() const { return height_; }
  // Besides the rows themselves: what enlarging them takes.
  int64_t BytesPerStripe() const {
    return canvas_.scale > 1 ? kBandRows * width_ * rule_.planes + 4 * width_ + 4096 : 0;
  }

  Result Paint(int64_t top, int64_t bottom, TMemHandle memory) const {
    MemBlock<uint8_t> room;
    if (canvas_.scale > 1) room = MemBlock<uint8_t>(memory, kBandRows * width_ * rule_.planes);
    if (canvas_.scale > 1 && !room) return kErrorNoMemory;
    for (int64_t y = top; y < bottom; y += kBandRows) {
      const int64_t rows = std::min(kBandRows, bottom - y);
      BK_Plane band[4];
      for (int i = 0; i < rule_.planes; ++i) {
        band[i] = {room.get() + i * kBandRows * width_, width_, width_, rows, {}};
        TRY(Enlarge(memory, layer_.planes[i], y, &band[i]));
      }
      PaintBand(band, y, rows);
    }
    return kOk;
  }

 private:
  Result Enlarge(TMemHandle memory, const BK_Plane& plane, int64_t y, BK_Plane* band) const {
    const int64_t scale = canvas_.scale, first = y / scale;
    if (scale == 1) {
      *band = BK_PlaneSubView(&plane, 0, y, width_, y + band->height);
      return kOk;
    }
    // One more row than the band covers: its last rows lie between two.
    const int64_t last = std::min({first + band->height / scale + 1, first + band->height, plane.height});
    const BK_Plane source = BK_PlaneSubView(&plane, 0, std::min(first, plane.height - 1), plane.width, last);
    return BK_PlaneUpsampleInt(memory, nullptr, &source, band, scale);
  }

  // Two rows share their chroma, or one has its own.
  void PaintBand(const BK_Plane band[4], int64_t y, int64_t rows) const {
    const int64_t step = picture_.layout->chroma_y != 0 ? 2 : 1;
    for (int64_t row = 0; row < rows; row += step)
      for (int64_t x = 0; x < width_; x += kPiecePixels) {
        const uint8_t* planes[2][4] = {};
        for (int r = 0; r < 2; ++r)
          for (int i = 0; i < rule_.planes; ++i)
            planes[r][i] = band[i].data + (row + (step == 2 ? r : 0)) * band[i].pitch + x;
        PaintStrip(planes, left_ + x, top_ + y + row, std::min(kPiecePixels, width_ - x));
      }
  }

  void PaintStrip(const uint8_t* const planes[2][4], int64_t x, int64_t y, int64_t count) const {
    const int rows = picture_.layout->chroma_y != 0 ? 2 : 1;
    alignas(64) uint8_t weights[2][kStripPixels];
    uint32_t any = 0;
    for (int r = 0; r < 2; ++r)
      for (int64_t i = 0; i < count; ++i)
        any |= weights[r][i] = static_cast<uint8_t>(strongest_ * planes[r][0][i] >> 8);
    if (any == 0) return;

    kit::Luma2Chroma1 before, after;
    if (!kit::LoadShared(picture_, x, y, count, before.luma[0], &before.chroma)) return;
    if (rows == 2) pixels::LoadRow(picture_, 0, x, y + 1, 1, count, before.luma[1]);
    kit::Strip colours[2];
    for (int r = 0; r < rows; ++r) {
      if (rule_.colours == nullptr) continue;
      std::memcpy(colours[r].samples[0], before.luma[r], static_cast<size_t>(count));
      kit::YuvToRgb(before.chroma, count, &colours[r]);
      rule_.colours({weights[r], planes[r], strength_, curve_, before.luma[r], count}, &colours[r]);
    }
    if (rule_.colours != nullptr) {
      kit::RgbToYuv420(colours[0], colours[rows - 1], count, &after);
      KeepChroma(weights, before.chroma, count / 2, &after.chroma);
    } else {
      after.chroma = before.chroma;
    }
    for (int r = 0; r < rows; ++r) {
      if (rule_.luma != nullptr)
        rule_.luma({weights[r], planes[r], strength_, curve_, before.luma[r], count}, after.luma[r]);
      for (int64_t i = 0; i < count; ++i) after.luma[r][i] = weights[r][i] != 0 ? after.luma[r][i] : before.luma[r][i];
    }
    kit::StoreShared(picture_, x, y, count, after.luma[0], after.chroma);
    if (rows == 2) pixels::StoreRow(picture_, 0, x, y + 1, count, after.luma[1]);
  }

  // The way to colours and back moves chroma a little. Blocks without light keep theirs.
  static void KeepChroma(const uint8_t weights[2][kStripPixels], const kit::SharedChroma& before, int64_t pairs,
                         kit::SharedChroma* chroma) {
    for (int64_t i = 0; i < pairs; ++i) {
      const bool lit = (weights[0][2 * i] | weights[0][2 * i + 1] | weights[1][2 * i] | weights[1][2 * i + 1]) != 0;
      chroma->u[i] = lit ? chroma->u[i] : before.u[i];
      chroma->v[i] = lit ? chroma->v[i] : before.v[i];
    }
  }

  const pixels::View& picture_;
  const Canvas& canvas_;
  const LightLayer& layer_;
  const Rule& rule_;
  const uint8_t* curve_;
  int64_t left_, top_, width_, height_;  // in the picture
  int32_t strength_[3];
  int32_t strongest_ = 0;
};

}  // namespace

Result BuildLightCurve(TMemHandle memory, Light light, uint8_t curve[256]) {
  constexpr uint32_t kShineCurve[][2] = {{0, 0}, {108, 162}, {255, 255}},
                     kGlowCurve[][2] = {{0, 0}, {110, 205}, {255, 255}};
  return BK_SplineLut(memory, light == Light::kShine ? kShineCurve : kGlowCurve, 3, curve);
}

Result SkinGloss_BlendLayers(TMemHandle memory, BK_ThreadPool* pool, const pixels::View& picture, const Canvas& canvas,
                             const LightLayer& layer, const uint8_t curve[256]) {
  const Painter painter(picture, canvas, layer, curve);
  return kit::RunStripes(pool, painter.height(), kBandRows, memory, painter.BytesPerStripe(),
                         [&painter](int64_t, int64_t top, int64_t bottom, TMemHandle own) -> Result {
                           return painter.Paint(top, bottom, own);
                         });
}

}  // namespace gloss
