#include <cmath>
#include <limits>

#include "kit/fast_math.h"
#include "kit/support.h"

using namespace kit_test;

namespace {

constexpr float kPi = 3.1415927f;

TEST(KitMath, KnownValues) {
  struct Case {
    float result, expected;
  };
  for (const Case& c : {Case{BK_FastSqrt(0), 0},
                        {BK_FastSqrt(5e-7f), 0},
                        {BK_FastSqrt(4), 2},
                        {BK_FastSin(kPi / 2), 1},
                        {BK_FastSin(kPi / 6), 511 / 1024.0f},
                        {BK_FastAcos(0.711f), 44.75f * kPi / 180},
                        {BK_FastAcos(1), 0},
                        {BK_FastAcos(-1), kPi},
                        {BK_FastExp(0), 1},
                        {BK_FastExp(-100), 0},
                        {BK_FastExp(-1), 1 / BK_FastExp(1)},
                        {BK_FastExp(1), 2.718282f},
                        {BK_FastLog(1), 0},
                        {BK_FastLog(2), 0.693147f},
                        {BK_FastLog(0.5f), -0.693147f},
                        {BK_FastLog(0), -88},
                        {BK_FastPow(-2, 3), -8},
                        {BK_FastPow(-2, -2), 0.25f},
                        {BK_FastPow(-2, 0.5f), 1},
                        {BK_FastPow(0, 0), 0},
                        {BK_FastPow(5, 0), 1}})
    EXPECT_EQ(c.result, c.expected);
}

TEST(KitMath, CloseToTheRealFunctions) {
  for (int run = 0; run < 20000; ++run) {
    const float angle = static_cast<float>(Pick(-20000, 20000)) / 1000,
                ratio = static_cast<float>(Pick(-1000, 1000)) / 1000;
    const float x = std::exp(static_cast<float>(Pick(-80000, 20000)) / 1000);
    EXPECT_NEAR(BK_FastSin(angle), std::sin(angle), 0.004) << angle;
    EXPECT_NEAR(std::fabs(BK_FastCos(angle)), std::fabs(std::cos(angle)), 0.06) << angle;
    EXPECT_NEAR(BK_FastAcos(ratio), std::acos(ratio), 0.05) << ratio;
    EXPECT_NEAR(BK_FastAtan(ratio), std::atan(ratio), 0.05) << ratio;
    EXPECT_NEAR(BK_FastExp(angle), std::exp(angle), 4e-6 * std::exp(angle) + 1e-9) << angle;
    EXPECT_NEAR(BK_FastLog(x), std::log(x), 1e-4) << x;
    EXPECT_NEAR(BK_FastSqrt(x), x < 1e-6f ? 0 : std::sqrt(x), 1e-6 * std::sqrt(x)) << x;
  }
}

// Callers divide by and store these: whatever comes in, a finite number comes back, and soon.
TEST(KitMath, AlwaysFinite) {
  const float infinity = std::numeric_limits<float>::infinity(), none = std::numeric_limits<float>::quiet_NaN();
  for (const float x : {0.0f, -0.0f, 1e-45f, 1e30f, -1e30f, 3.4e38f, 88.5f, 89.5f, -89.0f, infinity, -infinity, none}) {
    for (const auto function : {BK_FastSqrt, BK_FastSin, BK_FastCos, BK_FastAcos, BK_FastAtan, BK_FastExp, BK_FastLog})
      EXPECT_TRUE(std::isfinite(function(x))) << x;
    EXPECT_TRUE(std::isfinite(BK_FastPow(-2, x))) << x;
    EXPECT_TRUE(std::isfinite(BK_FastPow(x == x ? x : 1, 3))) << x;
  }
}

TEST(KitMath, Matrices) {
  for (const int64_t n : {2, 3, 4, 9}) {
    std::vector<float> matrix(static_cast<size_t>(n * n)), inverse(matrix.size()), product(matrix.size());
    for (int64_t i = 0; i < n * n; ++i)
      matrix[static_cast<size_t>(i)] = static_cast<float>(Pick(-9, 9)) + (i % (n + 1) == 0 ? 30.0f : 0.0f);
    BK_InvertMatrix(matrix.data(), inverse.data(), n);
    BK_MultiplyMatrix(matrix.data(), n, n, inverse.data(), 0, n, product.data());
    for (int64_t i = 0; i < n * n; ++i) EXPECT_NEAR(product[static_cast<size_t>(i)], i % (n + 1) == 0, 1e-5) << n;
    BK_InvertMatrix(matrix.data(), matrix.data(), n);
    EXPECT_EQ(matrix, inverse);
  }
  const float singular[] = {1, 2, 2, 4};
  float untouched[] = {7, 7, 7, 7};
  BK_InvertMatrix(singular, untouched, 2);
  BK_InvertMatrixGaussJordan(singular, untouched, 257);
  EXPECT_EQ(untouched[0] + untouched[3], 14);
}

}  // namespace
