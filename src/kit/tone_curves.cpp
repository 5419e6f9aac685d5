#include "kit/tone_curves.h"

#include <algorithm>
#include <cstring>

#include "kit/fast_math.h"
#include "kit/histogram.h"
#include "platform/saturate.h"

namespace {

// The luma below which a hundredth of the picture lies, at most 56.
Result DarkPoint(const BK_Image* image, int64_t* out) {
  uint32_t histogram[256];
  TRY(BK_ImageHistogram(image, histogram));
  uint64_t total = 0;
  for (const uint32_t count : histogram) total += count;
  *out = 0;
  uint64_t below = 0;
  for (int i = 1; i < 255; ++i) {
    below += histogram[i];
    if (below * 100 > total) {
      *out = std::min(i, 56);
      break;
    }
  }
  return kOk;
}

}  // namespace

void BK_LinearRampLut(uint8_t a, uint8_t lut[256], int64_t w) {
  for (int64_t i = 0; i < 256; ++i) lut[i] = static_cast<uint8_t>((a * w + i * (256 - w)) >> 8);
}

void BK_ToneShiftLut(uint8_t target, uint8_t pivot, uint8_t lut[256], int64_t w) {
  for (int64_t i = 0; i < 256; ++i) {
    int64_t moved = target - pivot + i;
    if (i < pivot && pivot < target) moved = SaturatingTruncate<int64_t>(target + 1.2 * static_cast<double>(i - pivot));
    lut[i] = static_cast<uint8_t>((i * (256 - w) + Byte(moved) * w) >> 8);
  }
}

Result BK_CurveLut(TMemHandle, kit::Point p1, kit::Point p2, kit::Point p3, int32_t lut[256]) {
  if (lut == nullptr) return kErrorInvalidArgument;
  for (int i = 0; i < 256; ++i) lut[i] = i;
  bool marked[256] = {};
  // At t = i / 256, in 16.16 fixed point.
  const auto at = [](int64_t i, int64_t a, int64_t b, int64_t c) {
    return (a * 65536 + 512 * i * (b - a) + i * i * (a - 2 * b + c) + 32768) >> 16;
  };
  for (int64_t i = 0; i < 256; ++i) {
    const int64_t x = at(i, p1.x, p2.x, p3.x), y = at(i, p1.y, p2.y, p3.y);
    if (x < 0 || x > 255) continue;
    marked[x] = true;
    if (y >= 0 && y < 256) lut[x] = static_cast<int32_t>(y);
  }
  for (int m = 1; m < 256; ++m) {
    if (marked[m]) continue;
    int next = m + 1;
    while (next < 256 && !marked[next]) ++next;
    lut[m] = next < 256 ? (lut[next] + lut[m - 1] * (next - m)) / (next - m + 1) : lut[m - 1];
  }
  return kOk;
}

Result BK_SplineLut(TMemHandle memory, const uint32_t (*points)[2], int64_t count, uint8_t lut[256]) {
  if (points == nullptr || lut == nullptr || count < 3 || count > 256) return kErrorInvalidArgument;
  for (int64_t i = 0; i + 1 < count; ++i) {
    if (points[i][0] == points[i + 1][0]) return kErrorInvalidArgument;
  }
  std::memset(lut, 0, 256);
  const auto x = [&](int64_t i) { return static_cast<float>(points[i][0]); };
  const auto y = [&](int64_t i) { return static_cast<float>(points[i][1]); };
  const auto width = [&](int64_t i) { return x(i + 1) - x(i); };
  const auto slope = [&](int64_t i) { return (y(i + 1) - y(i)) / width(i); };

  // Natural cubic spline: the curvature is 0 at both ends.
  const MemBlock<float> system = MemBlock<float>::Zeroed(memory, count * count + 2 * count);
  if (!system) return kErrorNoMemory;
  float* const matrix = system.get();
  float* const right = matrix + count * count;
  float* const curvature = right + count;
  matrix[0] = matrix[count * count - 1] = 1;
  for (int64_t i = 1; i + 1 < count; ++i) {
    float* row = matrix + i * count + i;
    row[-1] = width(i - 1);
    row[0] = 2 * (width(i - 1) + width(i));
    row[1] = width(i);
    right[i] = 3 * (slope(i) - slope(i - 1));
  }
  BK_InvertMatrix(matrix, matrix, count);
  BK_MultiplyMatrix(matrix, count, count, right, 0, 1, curvature);

  for (int64_t i = 0; i + 1 < count; ++i) {
    const float h = width(i), c = curvature[i];
    const float b = slope(i) - h * (2 * c + curvature[i + 1]) / 3;
    const float d = (curvature[i + 1] - c) / (3 * h);
    const int64_t last = int64_t{points[i + 1][0]} - (i + 2 < count ? 1 : 0);
    for (int64_t at = points[i][0]; at <= std::min<int64_t>(last, 255); ++at) {
      const float u = static_cast<float>(at) - x(i);
      lut[at] = SaturatingTruncate<uint8_t>(y(i) + b * u + c * u * u + d * u * u * u);
    }
  }
  return kOk;
}

Result BK_HistogramToneCurve(TMemHandle memory, const BK_Image* image, int64_t brightness, int64_t shadow,
                             uint8_t lut[256], int64_t use_histogram, int64_t base) {
  if (lut == nullptr) return kErrorInvalidArgument;
  for (int i = 0; i < 256; ++i) lut[i] = static_cast<uint8_t>(i);
  if (brightness < 1 && shadow < 1) return kOk;
  int64_t dark = base;
  if (use_histogram == 1 && image != nullptr) {
    TRY(DarkPoint(image, &dark));
  }
  const float share = shadow < 1 ? 0 : BK_FastPow(static_cast<float>(shadow) / 100.0f, 0.4f);
  const int64_t black = std::max<int64_t>(SaturatingTruncate<int32_t>(share * static_cast<float>(dark)), 0);
  const int64_t lift = brightness * 40 / 100;
  const int64_t middle = (black < 31 ? 128 : std::max<int64_t>(128 - (black - 30) * 10 / 26, 118)) + lift;
  const uint32_t points[3][2] = {
      {static_cast<uint32_t>(black), 0}, {128, static_cast<uint32_t>(std::max<int64_t>(middle, 0))}, {255, 255}};
  return BK_SplineLut(memory, points, 3, lut);
}
