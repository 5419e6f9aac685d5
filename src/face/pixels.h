// Where a pixel's components lie, for every pixel format that the face modules read.
#pragma once

#include <algorithm>
#include <cstdint>

#include "belvista/belvista.h"

namespace face {

inline constexpr uint32_t kFormatGrey16 = 0xC02;  // 16-bit samples

// One component of a picture. A picture of odd size has no chroma sample of its own for its last column or row: there
// the last whole one counts.
struct Samples {
  const uint8_t* data = nullptr;
  int32_t pitch = 0, step = 0;       // bytes from row to row, and from sample to sample
  int32_t shift_x = 0, shift_y = 0;  // 1: a sample for two pixels
  int32_t last_x = 0, last_y = 0;    // the last whole sample

  int32_t column(int32_t x) const { return std::min(x >> shift_x, last_x) * step; }
  const uint8_t* row(int32_t y) const { return data + static_cast<int64_t>(std::min(y >> shift_y, last_y)) * pitch; }
  uint8_t at(int32_t x, int32_t y) const { return row(y)[column(x)]; }
};

enum class PixelKind : uint8_t { kNone, kBgr, kYuv, kGrey, kGrey16 };

struct PixelView {
  PixelKind kind = PixelKind::kNone;  // kNone: a format that is not read here, or a plane is missing
  int32_t width = 0, height = 0;
  Samples part[3];  // blue, green, red; or Y, U, V; or three times grey
};

PixelView LookAt(const ImageDesc& picture);

}  // namespace face
