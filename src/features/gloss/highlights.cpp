#include "features/gloss/highlights.h"

#include "features/gloss/planes.h"
#include "kit/tone_curves.h"

namespace gloss {
namespace {

// ---- Brightness ----

// sums[x] += the samples of block x.
template <int scale>
void AddBlocks(const uint8_t* luma, int64_t count, uint16_t* sums) {
  for (int64_t x = 0; x < count; ++x)
    for (int i = 0; i < scale; ++i) sums[x] = static_cast<uint16_t>(sums[x] + luma[x * scale + i]);
}

// Bright skin shines, dark skin does not.
Result WeighByLuma(TMemHandle memory, const pixels::View& picture, const Canvas& canvas, BK_Plane* map) {
  const int32_t scale = canvas.scale, width = canvas.width();
  MemBlock<uint16_t> sums(memory, width);
  MemBlock<uint8_t> luma(memory, int64_t{width} * scale);
  if (!sums || !luma) return kErrorNoMemory;
  const auto add = scale == 4 ? AddBlocks<4> : AddBlocks<2>;
  const int shift = scale == 4 ? 4 : 2;
  for (int32_t y = 0; y < canvas.height(); ++y) {
    std::fill(sums.begin(), sums.end(), uint16_t{0});
    for (int32_t i = 0; i < scale; ++i) {
      pixels::LoadRow(picture, 0, int64_t{canvas.place.left} * scale, int64_t{canvas.place.top + y} * scale + i, 1,
                      luma.size(), luma.get());
      add(luma.get(), width, sums.get());
    }
    uint8_t* row = map->data + y * map->pitch;
    for (int32_t x = 0; x < width; ++x) row[x] = static_cast<uint8_t>((sums[x] >> shift) * row[x] / 255);
  }
  return kOk;
}

// Takes away what all skin has in common and stretches the rest. Returns how often the areas are to be shaped.
int Stretch(BK_Plane* map) {
  const Histogram before = HistogramOf(*map);
  // Strictly more than a fifth, and no value of 255.
  int dark = 0;
  int64_t sum = 0;
  for (; dark < 255; ++dark)
    if (static_cast<float>(sum += before.count[dark]) * 100 > 20 * static_cast<float>(before.total)) break;
  if (dark == 255 || dark < 3) return 3;
  dark = std::min(dark, 75);
  const int32_t factor = 65280 / (255 - dark);
  for (int64_t y = 0; y < map->height; ++y) {
    uint8_t* row = map->data + y * map->pitch;
    for (int64_t x = 0; x < map->width; ++x) row[x] = static_cast<uint8_t>((std::max(row[x] - dark, 0) * factor) >> 8);
  }
  const Histogram after = HistogramOf(*map);
  sum = 0;
  for (int bright = 255; bright > 0; --bright)
    if (static_cast<float>(sum += after.count[bright]) * 100 > 20 * static_cast<float>(after.total))
      return bright < 90 ? 1 : 3;
  return 3;
}

// ---- Curves ----

// Through black, three points and white. Black skin and white skin alike push the points together: what has no curve
// stays as it is, for else its light would go out.
Result BuildCurve(TMemHandle memory, const double (&points)[3][2], uint8_t curve[256]) {
  uint32_t all[5][2] = {{0, 0}, {}, {}, {}, {255, 255}};
  bool rising = true;
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 2; ++k) all[i + 1][k] = static_cast<uint32_t>(points[i][k]);
    rising &= all[i + 1][0] > all[i][0];
  }
  if (rising && all[3][0] < 255) return BK_SplineLut(memory, all, 5, curve);
  for (int i = 0; i < 256; ++i) curve[i] = static_cast<uint8_t>(i);
  return kOk;
}

Result SoftenKeep(TMemHandle memory, const Canvas& canvas, int passes, BK_Plane* keep) {
  const int32_t radius = SoftRadius(canvas, BaseRadius(canvas), canvas.full_width);
  for (int i = 0; i < passes; ++i) {
    TRY(BK_ErodeSquare(memory, keep, keep, 2 * (3 * radius / 2) + 1, true));
    TRY(Soften(memory, keep, 3 * radius));
  }
  return kOk;
}

// Darkens the face between the areas, all but its brightest spots.
Result ToneRest(TMemHandle memory, const BK_Plane& keep, BK_Plane* map) {
  const Histogram histogram = HistogramOf(*map);
  if (histogram.total == 0) return kOk;
  const int bright = histogram.FromAbove(0.1f), middle = histogram.FromAbove(0.6f);
  const double lit = std::min(std::max<double>(0.6 * bright, middle), 200.0);
  const double dark = std::min(std::max(0.5 * histogram.FromBelow(0.25f, 256) + 0.5 * middle, 0.3 * bright), 0.9 * lit);
  const double top = std::min(1.2 * bright, 254.0);
  uint8_t curve[256];
  TRY(BuildCurve(memory, {{dark, 0.35 * dark}, {lit, 0.45 * lit}, {top, top}}, curve));
  for (int64_t y = 0; y < map->height; ++y) {
    uint8_t* row = map->data + y * map->pitch;
    for (int64_t x = 0; x < map->width; ++x) {
      const int32_t k = keep.data[y * keep.pitch + x];
      for (int twice = 0; twice < 2; ++twice)
        row[x] = static_cast<uint8_t>((curve[row[x]] * k + row[x] * (256 - k)) >> 8);
    }
  }
  return kOk;
}

}  // namespace

Result SkinGloss_ToneRegion(TMemHandle memory, const Patch& area, BK_Plane* map, BK_Plane* keep) {
  if (!area.mask) return kOk;
  const BK_Plane values = Under(*map, area), kept = Under(*keep, area), &mask = *area.mask;
  Histogram histogram;
  for (int64_t y = 0; y < mask.height; ++y)
    for (int64_t x = 0; x < mask.width; ++x)
      if (mask.data[y * mask.pitch + x] >= 2) histogram.Add(values.data[y * values.pitch + x]);
  histogram.Close();
  if (histogram.total == 0) return kOk;
  const int bright = std::min(histogram.FromAbove(0.05f), 240);
  const double dark =
      std::min(std::max(0.75 * histogram.FromBelow(0.2f, 256) + 0.25 * histogram.FromAbove(0.5f), 1.0), 0.6 * bright);
  const double lit = 0.75 * bright + 63.75;
  uint8_t curve[256];
  TRY(BuildCurve(memory, {{dark, 0.6 * dark}, {1.0 * bright, 1.0 * bright}, {lit, std::min(1.1 * lit, 255.0)}}, curve));
  for (int64_t y = 0; y < mask.height; ++y) {
    uint8_t *row = values.data + y * values.pitch, *keep_row = kept.data + y * kept.pitch;
    for (int64_t x = 0; x < mask.width; ++x) {
      const int32_t r = mask.data[y * mask.pitch + x];
      row[x] = static_cast<uint8_t>(((256 - r) * row[x] + curve[row[x]] * r) >> 8);
      keep_row[x] = static_cast<uint8_t>(std::min<int32_t>(255 - r, keep_row[x]));
    }
  }
  return kOk;
}

Result SkinGloss_ShapeHighlights(TMemHandle memory, const pixels::View& picture, const Canvas& canvas, BK_Plane* map) {
  OwnedPlane keep(memory, canvas.width(), canvas.height());
  if (!keep) return kErrorNoMemory;
  BK_PlaneFill(keep.get(), 255);
  Patch areas[kAreas];
  TRY(DrawAreas(memory, canvas, areas));
  TRY(WeighByLuma(memory, picture, canvas, map));
  const int passes = Stretch(map);
  for (int i = 0; i < passes; ++i)
    for (const Patch& area : areas) TRY(SkinGloss_ToneRegion(memory, area, map, keep.get()));
  TRY(SoftenKeep(memory, canvas, passes, keep.get()));
  return ToneRest(memory, *keep, map);
}

}  // namespace gloss
