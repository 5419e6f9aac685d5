// Makeup in up to four layers, each a grey plane of the template with a level and a colour of its own.
#pragma once

#include <algorithm>

#include "kit/mask.h"
#include "makeup/context.h"

namespace makeup {

inline constexpr int kErrorNoTemplate = -1506;
inline constexpr int kErrorLayerCount = -1507;

// What the setters of levels and colours do.
template <typename Value>
Result SetLayers(const Value* values, int64_t count, Value (&slots)[4], int64_t* layer_count) {
  if (values == nullptr) return kErrorInvalidArgument;
  if (count < 1 || count > 4) return kErrorLayerCount;
  std::copy_n(values, count, slots);
  *layer_count = count;
  return kOk;
}

// How many grey planes the template has; 0 for colours and all else.
inline int PlanesOf(const MkTemplate& shape) {
  const uint32_t format = shape.image.format;
  return format >= MK_FMT_GREY && format <= MK_FMT_PLANES4 ? static_cast<int>(format & 15) : 0;
}

// One plane of a template, in its own coordinates. A view.
inline MkMask LayerOf(const MkTemplate& shape, int layer) {
  return {shape.image.plane[layer], shape.image.pitch[layer], {0, 0, shape.image.width, shape.image.height}};
}

inline MkPoint PointOf(const MkTemplate& shape, int64_t i) {
  return {static_cast<float>(shape.points[i][0]), static_cast<float>(shape.points[i][1])};
}

// Changes the mask where it meets the eye's: each value becomes change(value, the eye's).
template <typename Change>
void WhereBoth(const MkMask& eye, MkMask* mask, Change change) {
  if (eye.data == nullptr) return;
  const MkRect both = BK_RectIntersect(&eye.rect, &mask->rect);
  for (int64_t y = both.top; y < both.bottom; ++y) {
    const uint8_t* const from = eye.data + (y - eye.rect.top) * eye.pitch - eye.rect.left;
    uint8_t* const row = mask->data + (y - mask->rect.top) * mask->pitch - mask->rect.left;
    for (int64_t x = both.left; x < both.right; ++x) row[x] = static_cast<uint8_t>(change(row[x], from[x]));
  }
}

// Takes the eye, where no makeup lies, out of a mask.
inline void CutOut(const MkMask& eye, MkMask* mask) {
  WhereBoth(eye, mask, [](int value, int open) { return std::max(value - open, 0); });
}

}  // namespace makeup
