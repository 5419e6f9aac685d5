#include "kit/fast_math.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "data/embedded.h"
#include "platform/saturate.h"

namespace {

struct BK_ExpTables {
  double whole[89];       // exp(i)
  double fraction[4097];  // exp(i / 4096)
  double fine[257];       // exp(i / 2^20)
};

struct BK_LogTables {
  double fraction[4097];  // log(1 + i / 4096)
  double fine[1025];      // log(1 + i / 2^22)
};

struct BK_SinTable {
  uint16_t at[361];  // 1024 * sine of i quarter degrees; backwards, the cosine
};

// data/tables/fast_math.bin, made by tools/kit/fast_math_tables.py.
struct Tables {
  BK_ExpTables exp;
  BK_LogTables log;
  BK_SinTable sine;
};

const Tables& TheTables() {
  static const auto* tables = reinterpret_cast<const Tables*>(EmbeddedFile("tables/fast_math.bin").data);
  return *tables;
}

constexpr float kPi = 3.1415927f;
constexpr float kLargest = 3.4028234663852886e38f;

// Degrees from 0 to 360; the angle itself where it lies there already.
float Degrees(float radians) {
  float degrees = radians * 180 / kPi;
  if (!std::isfinite(degrees)) return 0;
  if (degrees > 360) {
    degrees = std::fmod(degrees, 360.0f);
    if (degrees == 0) degrees = 360;
  }
  if (degrees < 0) {
    degrees = std::fmod(degrees, 360.0f);
    if (degrees < 0) degrees += 360;
  }
  return degrees;
}

float SineOf(float degrees) {
  const auto index = static_cast<int32_t>(degrees * 4 + 0.5);
  return TheTables().sine.at[std::clamp(index, 0, 360)] * 0.0009765625f;
}

}  // namespace

float BK_FastSqrt(float x) {
  if (!(x >= 1e-6)) return 0;
  if (std::isinf(x)) return kLargest;
  const int32_t half = std::bit_cast<int32_t>(x) >> 1;
  const float root = std::bit_cast<float>(0x1FBCF800 + half), reciprocal = std::bit_cast<float>(0x5F3759DF - half);
  float g = (x * reciprocal + root) / 2;
  for (int i = 0; i < 3; ++i) g = (g + x / g) / 2;
  return g;
}

float BK_FastSin(float x) {
  const float degrees = Degrees(x);
  if (degrees == 0 || degrees == 180) return 0;
  if (degrees == 90) return 1;
  if (degrees == 270) return -1;
  if (degrees <= 90) return SineOf(degrees);
  if (degrees <= 180) return SineOf(180 - degrees);
  if (degrees <= 270) return -SineOf(degrees - 180);
  return -SineOf(360 - degrees);
}

float BK_FastCos(float x) {
  const float sine = BK_FastSin(x);
  const float cosine = BK_FastSqrt(1 - sine * sine);
  const float angle = x * 180 / kPi;
  if (!std::isfinite(angle)) return cosine;
  int32_t whole = static_cast<int32_t>(std::fmod(std::trunc(angle), 360.0f));
  if (whole < 0) whole += 360;
  return whole >= 91 && whole <= 269 ? -cosine : cosine;
}

float BK_FastAcos(float v) {
  const BK_SinTable& sine = TheTables().sine;
  const auto cosine = [&sine](int32_t i) -> int32_t { return sine.at[360 - i]; };
  const int32_t key = SaturatingTruncate<int32_t>(std::fabs(v) * 1024 + 0.5);
  const auto nearer = [&](int32_t i, int32_t j) { return cosine(i) - key > key - cosine(j) ? j : i; };
  int32_t low = 0, high = 359, index = -1;
  while (index < 0 && high > low + 1) {
    const int32_t middle = (low + high) / 2;
    if (key == cosine(middle)) {
      index = middle;
    } else if (key > cosine(middle)) {
      if (key < cosine(middle - 1)) {
        index = nearer(middle - 1, middle);
      } else {
        high = middle;
      }
    } else if (key > cosine(middle + 1)) {
      index = nearer(middle, middle + 1);
    } else {
      low = middle;
    }
  }
  if (index < 0) index = nearer(low, high);
  float degrees = static_cast<float>(index) * 0.25f;
  if (v < 0) degrees = 180 - degrees;
  return degrees * kPi / 180;
}

float BK_FastAtan(float x) {
  const float angle = BK_FastAcos(1 / BK_FastSqrt(1 + x * x));
  return x < 0 ? -angle : angle;
}

float BK_FastExp(float x) {
  if (!(x >= -88)) return 0;
  const float magnitude = std::fabs(x);
  if (magnitude >= 89) return kLargest;
  int32_t whole = 0;
  float part = magnitude;
  if (magnitude > 1) {
    whole = static_cast<int32_t>(magnitude);
    part = magnitude - static_cast<float>(whole);
  }
  const auto coarse = static_cast<int32_t>(part * 4096);
  const int32_t fine = static_cast<int32_t>(part * 1048576) - 256 * coarse;
  const BK_ExpTables& exp = TheTables().exp;
  const double exact = exp.whole[whole] * exp.fraction[coarse] * exp.fine[fine];
  const float result = exact >= kLargest ? kLargest : static_cast<float>(exact);
  return x < 0 ? 1 / result : result;
}

float BK_FastLog(float x) {
  if (!(x > 0)) return -88;
  x = std::min(x, kLargest);
  // x = power * (1 + f), with f in (0, 1], and 0 too for 1 itself.
  int exponent;
  const float mantissa = std::frexp(x, &exponent);  // 0.5 to 1
  float f = 2 * mantissa - 1;
  int power = exponent - 1;
  if (f == 0 && x > 1) f = 1, --power;
  const float t = 4096 * f;
  const auto coarse = static_cast<int32_t>(t);
  const auto fine = static_cast<int32_t>((t - static_cast<float>(coarse)) * 1024 / (f + 1));
  const BK_LogTables& log = TheTables().log;
  return static_cast<float>(power * 0.693147 + log.fraction[coarse] + log.fine[fine]);
}

float BK_FastPow(float x, float y) {
  if (x == 0) return 0;
  if (y == 0) return 1;
  if (x > 0) return BK_FastExp(y * BK_FastLog(x));
  int32_t times = SaturatingTruncate<int32_t>(y);
  float factor = x;
  if (times < 0) {
    factor = 1 / x;
    times = times == INT32_MIN ? INT32_MAX : -times;
  }
  float result = 1;
  constexpr int32_t kLongWay = 4096;
  if (times <= kLongWay) {
    for (int32_t i = 0; i < times; ++i) result *= factor;
  } else {
    for (; times > 0; times >>= 1, factor *= factor)
      if (times & 1) result *= factor;
  }
  return std::clamp(result, -kLargest, kLargest);
}

// ---- Matrices ----

void BK_InvertMatrix(const float* source, float* destination, int64_t n) {
  if (n == 2) {
    const float a = source[0], b = source[1], c = source[2], d = source[3];
    const float determinant = a * d - b * c;
    if (std::fabs(determinant) < 1e-6) return;
    const float inverse[4] = {d / determinant, -b / determinant, -c / determinant, a / determinant};
    std::copy_n(inverse, 4, destination);
  } else if (n == 3) {
    const float* m = source;
    const auto minor = [m](int r0, int c0, int r1, int c1) {
      return m[3 * r0 + c0] * m[3 * r1 + c1] - m[3 * r0 + c1] * m[3 * r1 + c0];
    };
    const float cofactors[3] = {minor(1, 1, 2, 2), -minor(1, 0, 2, 2), minor(1, 0, 2, 1)};
    const float determinant = m[0] * cofactors[0] + m[1] * cofactors[1] + m[2] * cofactors[2];
    if (determinant == 0) return;
    const float adjugate[9] = {cofactors[0], -minor(0, 1, 2, 2), minor(0, 1, 1, 2),
                               cofactors[1], minor(0, 0, 2, 2),  -minor(0, 0, 1, 2),
                               cofactors[2], -minor(0, 0, 2, 1), minor(0, 0, 1, 1)};
    for (int i = 0; i < 9; ++i) destination[i] = adjugate[i] / determinant;
  } else {
    BK_InvertMatrixGaussJordan(source, destination, n);
  }
}

void BK_InvertMatrixGaussJordan(const float* source, float* destination, int64_t n) {
  constexpr int64_t kMaxRows = 256;
  if (n < 1 || n > kMaxRows) return;
  if (source != destination) std::copy_n(source, n * n, destination);
  const auto at = [destination, n](int64_t row, int64_t column) -> float& { return destination[row * n + column]; };
  const auto swap_rows = [&](int64_t a, int64_t b) {
    if (a != b) std::swap_ranges(&at(a, 0), &at(a, 0) + n, &at(b, 0));
  };
  const auto swap_columns = [&](int64_t a, int64_t b) {
    for (int64_t i = 0; a != b && i < n; ++i) std::swap(at(i, a), at(i, b));
  };
  int64_t pivot_row[kMaxRows], pivot_column[kMaxRows], done = 0;
  for (; done < n; ++done) {
    const int64_t k = done;
    float largest = 0;
    pivot_row[k] = pivot_column[k] = k;
    for (int64_t i = k; i < n; ++i)
      for (int64_t j = k; j < n; ++j)
        if (std::fabs(at(i, j)) > largest) {
          largest = std::fabs(at(i, j));
          pivot_row[k] = i;
          pivot_column[k] = j;
        }
    if (largest < 1e-12) break;
    swap_rows(k, pivot_row[k]);
    swap_columns(k, pivot_column[k]);
    const float p = at(k, k) = 1 / at(k, k);
    for (int64_t j = 0; j < n; ++j)
      if (j != k) at(k, j) *= p;
    for (int64_t i = 0; i < n; ++i) {
      if (i == k) continue;
      for (int64_t j = 0; j < n; ++j)
        if (j != k) at(i, j) -= at(i, k) * at(k, j);
    }
    for (int64_t i = 0; i < n; ++i)
      if (i != k) at(i, k) = -(at(i, k) * p);
  }
  if (done < n) return;
  for (int64_t k = n - 1; k >= 0; --k) {
    swap_rows(k, pivot_column[k]);
    swap_columns(k, pivot_row[k]);
  }
}

void BK_MultiplyMatrix(const float* a, int64_t rows, int64_t inner, const float* b, int64_t, int64_t columns,
                       float* c) {
  for (int64_t i = 0; i < rows; ++i)
    for (int64_t j = 0; j < columns; ++j) {
      float sum = 0;
      for (int64_t k = 0; k < inner; ++k) sum = std::fma(a[i * inner + k], b[k * columns + j], sum);
      c[i * columns + j] = sum;
    }
}
