#include "imgconv/mt/matrix.h"

#include <algorithm>
#include <cmath>

#include "platform/result.h"

namespace {

// The innermost loop runs along rows of B and C.
template <typename C, typename A, typename B, typename Step>
int32_t Multiply(C* c, const A* a, const B* b, int64_t m, int64_t k, int64_t n, Step step) {
  if (c == nullptr || a == nullptr || b == nullptr) return kErrorGeneral;
  if (m > 0 && n > 0) std::fill_n(c, m * n, C{0});
  for (int64_t i = 0; i < m; ++i)
    for (int64_t p = 0; p < k; ++p)
      for (int64_t j = 0; j < n; ++j) c[i * n + j] = step(a[i * k + p], b[p * n + j], c[i * n + j]);
  return kOk;
}

constexpr auto kFused = [](float a, float b, float sum) { return std::fma(a, b, sum); };
constexpr auto kWrapping = [](uint32_t a, uint32_t b, uint32_t sum) { return sum + a * b; };

template <typename Step>
int32_t EachElement(float* c, const float* a, const float* b, int64_t rows, int64_t columns, Step step) {
  if (c == nullptr || a == nullptr || b == nullptr) return kErrorGeneral;
  for (int64_t i = 0; i < rows * columns && rows > 0; ++i) c[i] = step(a[i], b[i]);
  return kOk;
}

}  // namespace

int32_t MAT_MulF32(float* c, const float* a, const float* b, int32_t m, int32_t k, int32_t n) {
  return Multiply(c, a, b, m, k, n, kFused);
}

int32_t MAT_MulU32(uint32_t* c, const uint32_t* a, const uint32_t* b, int32_t m, int32_t k, int32_t n) {
  return Multiply(c, a, b, m, k, n, kWrapping);
}

int32_t MAT_MulS16S32(int64_t* c, const int16_t* a, const int32_t* b, int32_t m, int32_t k, int32_t n) {
  return Multiply(c, a, b, m, k, n, [](int64_t x, int64_t y, int64_t sum) { return sum + x * y; });
}

int32_t MAT_MulAddF32(float* c, const float* a, const float* b, const float* d, int32_t m, int32_t k, int32_t n) {
  if (d == nullptr) return kErrorGeneral;
  const int32_t result = MAT_MulF32(c, a, b, m, k, n);
  return result != kOk ? result : MAT_AddF32(c, c, d, m, n);
}

// Read by rows, the arrays hold the transposed matrices: C' = Y' * X'.
int32_t MAT_MulColF32(float* c, const float* x, const float* y, int32_t n, int32_t k, int32_t m) {
  return MAT_MulF32(c, y, x, m, k, n);
}

int32_t MAT_MulColU32(uint32_t* c, const uint32_t* x, const uint32_t* y, int32_t n, int32_t k, int32_t m) {
  return MAT_MulU32(c, y, x, m, k, n);
}

int32_t MAT_AddF32(float* c, const float* a, const float* b, int32_t rows, int32_t columns) {
  return EachElement(c, a, b, rows, columns, [](float x, float y) { return x + y; });
}

int32_t MAT_SubF32(float* c, const float* a, const float* b, int32_t rows, int32_t columns) {
  return EachElement(c, a, b, rows, columns, [](float x, float y) { return x - y; });
}

int32_t MAT_ScaleF32(float* c, const float* a, int32_t rows, int32_t columns, float scale) {
  return EachElement(c, a, a, rows, columns, [scale](float x, float) { return x * scale; });
}
