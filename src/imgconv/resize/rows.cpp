#include "imgconv/resize/rows.h"

#include <cstring>

void RSZ_RowBilinear(const uint8_t* source, uint16_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
                     const uint16_t* fx) {
  for (int32_t i = 0; i < count; ++i)
    out[i] = static_cast<uint16_t>(256 * source[left[i]] + fx[i] * (source[right[i]] - source[left[i]]));
}

void RSZ_RowNearest(const uint8_t* source, uint8_t* out, int32_t count, const uint16_t* left, const uint16_t* right,
                    const uint16_t* fx) {
  for (int32_t i = 0; i < count; ++i) out[i] = source[fx[i] <= 127 ? left[i] : right[i]];
}

void RSZ_BlendRows(const uint16_t* a, const uint16_t* b, uint8_t* destination, int32_t count, int32_t weight) {
  for (int32_t i = 0; i < count; ++i)
    destination[i] = static_cast<uint8_t>((a[i] * (256 - weight) + b[i] * weight) >> 16);
}

void RSZ_PickRows(const uint8_t* a, const uint8_t* b, uint8_t* destination, int32_t count, int32_t weight) {
  if (count > 0) std::memcpy(destination, weight <= 127 ? a : b, static_cast<size_t>(count));
}

namespace imgconv {

void FillColumns(const Columns& columns, int32_t source_width, int32_t destination_width, Rounding rounding) {
  const float scale = static_cast<float>(source_width) / static_cast<float>(destination_width);
  for (int32_t x = 0; x < destination_width; ++x) {
    const float middle = static_cast<float>(x) + 0.5f, centre = middle * scale;
    const bool once = rounding == Rounding::kOnce;
    const Taps taps = TapsAround(once ? std::fma(middle, scale, -0.5f) : centre - 0.5f,
                                 once ? std::fma(middle, scale, 0.5f) : centre + 0.5f, source_width);
    columns.left[x] = static_cast<uint16_t>(taps.first);
    columns.right[x] = static_cast<uint16_t>(taps.second);
    columns.fx[x] = static_cast<uint16_t>(taps.weight);
  }
}

}  // namespace imgconv
