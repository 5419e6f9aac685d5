#include "features/gloss/sheen.h"

#include <cstdlib>

#include "features/gloss/planes.h"
#include "kit/fast_math.h"
#include "kit/guided_filter.h"
#include "kit/tone_curves.h"

namespace gloss {
namespace {

// `plane` becomes `shape` times the brightness of colourless skin; `luma` becomes the picture's.
Result WeighByColour(TMemHandle memory, const pixels::View& picture, const Canvas& canvas, const BK_Plane& shape,
                     BK_Plane* luma, BK_Plane* plane) {
  uint32_t weights[257];  // in 65536ths, by how far both parts of chroma lie from grey
  for (int i = 0; i <= 256; ++i)
    weights[i] = static_cast<uint32_t>(65536 * BK_FastExp(-1.5f * static_cast<float>(i) / 255));
  const int32_t width = canvas.width(), scale = canvas.scale;
  MemBlock<uint8_t> chroma(memory, int64_t{2} * width);
  if (!chroma) return kErrorNoMemory;
  const int64_t left = int64_t{canvas.place.left} * scale;
  for (int32_t y = 0; y < canvas.height(); ++y) {
    const int64_t from = int64_t{canvas.place.top + y} * scale;
    uint8_t *const u = chroma.get(), *const v = u + width, *const grey = luma->data + y * luma->pitch;
    pixels::LoadRow(picture, 0, left, from, scale, width, grey);
    pixels::LoadRow(picture, 1, left, from, scale, width, u);
    pixels::LoadRow(picture, 2, left, from, scale, width, v);
    for (int32_t x = 0; x < width; ++x) {
      const uint32_t bright = (weights[std::abs(u[x] - 128) + std::abs(v[x] - 128)] * grey[x]) >> 16;
      plane->data[y * plane->pitch + x] = static_cast<uint8_t>(bright * shape.data[y * shape.pitch + x] / 255);
    }
  }
  return kOk;
}

// Keeps the brightest part, from nothing up to a quarter, and lifts its middle.
Result KeepBrightest(TMemHandle memory, uint32_t level, BK_Plane* plane) {
  constexpr uint32_t kCurve[][2] = {{0, 0}, {45, 35}, {90, 115}, {255, 255}};
  uint8_t curve[256], map[256];
  TRY(BK_SplineLut(memory, kCurve, 4, curve));
  const Histogram histogram = HistogramOf(*plane);
  const int64_t strength = level * 256 / 100;
  const auto reached = [&histogram](int64_t wanted) {
    int bin = 255;
    for (int64_t sum = histogram.count[255]; sum < wanted && bin > 0;) sum += histogram.count[--bin];
    return bin;
  };
  int low = reached(histogram.total * strength / 1024), high = reached(histogram.total * strength / 8192);
  if (low == high) low = std::min(low, 254), high = low + 1;
  for (int i = 0; i < 256; ++i) map[i] = curve[i < low ? 0 : i >= high ? high : high * (i - low) / (high - low)];
  for (int64_t y = 0; y < plane->height; ++y) {
    uint8_t* row = plane->data + y * plane->pitch;
    for (int64_t x = 0; x < plane->width; ++x) row[x] = map[row[x]];
  }
  return kOk;
}

}  // namespace

Result SkinGloss_BuildSheenPlane(TMemHandle memory, const pixels::View& picture, const Canvas& canvas, uint32_t level,
                                 BK_Plane* plane) {
  const int32_t radius = std::clamp((canvas.width() + canvas.height() + 60) / 120, 2, 8);
  OwnedPlane shape(memory, plane->width, plane->height), luma(memory, plane->width, plane->height);
  if (!shape || !luma) return kErrorNoMemory;
  TRY(BK_DilateSquare(memory, plane, shape.get(), 2 * radius + 1, true));
  TRY(SoftenInside(memory, shape.get(), radius));
  TRY(WeighByColour(memory, picture, canvas, *shape, luma.get(), plane));
  TRY(KeepBrightest(memory, level, plane));
  TRY(BK_DilateSquare(memory, plane, plane, 2 * radius + 1, true));
  // Its edges follow the picture's.
  BK_Image guide = {}, sheen = {};
  BK_PlaneAsGrayImage(luma.get(), &guide);
  BK_PlaneAsGrayImage(plane, &sheen);
  TRY(BK_GuidedFilter(memory, &guide, &sheen, &sheen, radius, 1, 800));
  return SoftenInside(memory, plane, radius);
}

}  // namespace gloss
