/*
 * Measures distances between vectors, counts bits, and estimates roots and reciprocals to about 8
 * bits. Distances go through one of two templates: integer sums for 8 and 16 bits, float lanes for
 * the rest. Integer roots look up the leading bits of the number in a table built at compile time.
 * Float estimates work on the bit pattern of the operand, and a square root is the reciprocal of a
 * reciprocal root. Nothing is kept between calls.
 */
#include "imgconv/extras/vector.h"

#include <array>
#include <bit>
#include <cmath>
#include <limits>

#include "platform/result.h"

namespace {

// Widening to 64 bits first keeps each difference and its square exact. A 32-bit Sum holds 66051
// differences of 255; one more wraps it.
template <typename Sum, typename T>
double ExactDistance(const T* a, const T* b, int32_t n) {
  Sum sum = 0;
  for (int32_t i = 0; i < n; ++i) {
    const int64_t difference = int64_t{a[i]} - b[i];
    sum += static_cast<Sum>(difference * difference);
  }
  return std::sqrt(static_cast<double>(sum));
}

// Operands become floats before they are subtracted, so 16777217 and 16777216 are 0 apart.
template <typename T>
double SingleDistance(const T* a, const T* b, int32_t n) {
  float lane[4] = {}, rest = 0;
  for (int32_t i = 0; i < n; ++i) {
    const float difference = static_cast<float>(a[i]) - static_cast<float>(b[i]);
    // With n = 10, elements 0 to 7 go round the lanes, 8 and 9 into the rest.
    float& sum = i < n / 4 * 4 ? lane[i % 4] : rest;
    sum = std::fma(difference, difference, sum);
  }
  // Float sums depend on their order: regrouping these terms can change the last bits.
  return std::sqrt(static_cast<double>(((lane[0] + rest) + lane[1]) + lane[2] + lane[3]));
}

// 16 times the root, rounded.
constexpr std::array<uint8_t, 256> MATH_SqrtTable = [] {
  std::array<uint8_t, 256> table{};
  int root = 0;
  for (int i = 0; i < 256; ++i) {
    while (root < 255 && (2 * root + 1) * (2 * root + 1) <= 1024 * i) ++root;
    table[i] = static_cast<uint8_t>(root);
  }
  return table;
}();

// An even shift brings x down to 8 bits; half of it goes back onto the root, less the 4 bits that
// the table adds. 1000000 >> 12 is 244, its entry is 250, and 250 << 2 gives 1000.
int32_t TableRoot(uint64_t x) {
  if (x < 256) return MATH_SqrtTable[x] >> 4;
  int shift = 2;
  while (x >> shift > 255) shift += 2;
  const int32_t root = MATH_SqrtTable[x >> shift];
  return shift >= 8 ? root << (shift / 2 - 4) : root >> (4 - shift / 2);
}

constexpr uint32_t kSign = 0x80000000, kInfinity = 0x7F800000, kQuietNan = 0x7FC00000;

// A reciprocal with 8 bits after the point. `a` is 256 to 511, a mantissa with its leading one.
uint32_t EstimateReciprocal(uint32_t a) { return ((1u << 19) / (2 * a + 1) + 1) / 2; }

// The exponent is mirrored and the top 8 bits of the fraction are estimated, so even the
// reciprocal of 1 comes out as 0.998046875.
float Reciprocal(float x) {
  const uint32_t bits = std::bit_cast<uint32_t>(x), sign = bits & kSign, size = bits & ~kSign;
  if (size > kInfinity) return std::bit_cast<float>(bits | 0x400000);
  if (size == kInfinity) return std::bit_cast<float>(sign);
  if (size < 0x200000) return std::bit_cast<float>(sign | kInfinity);  // below 2^-128 the result leaves the range
  int exponent = static_cast<int>(size >> 23);
  uint32_t fraction = size & 0x7FFFFF;
  // A subnormal operand is shifted until its leading one drops out. The check above leaves only
  // shifts of 1 or 2.
  if (exponent == 0) {
    exponent = (fraction & 0x400000) != 0 ? 0 : -1;
    fraction = fraction << (1 - exponent) & 0x7FFFFF;
  }
  const uint32_t estimate = EstimateReciprocal(256 | fraction >> 15);
  int result = 253 - exponent;
  fraction = (estimate & 255) << 15;
  // Subnormals have no implied leading one, so it is written out before the shift.
  if (result <= 0) {  // a result below the normal range
    fraction = (fraction | 0x800000) >> (1 - result);
    result = 0;
  }
  return std::bit_cast<float>(sign | static_cast<uint32_t>(result) << 23 | fraction);
}

// `a` is 128 to 511: a mantissa whose exponent has been made even.
uint32_t EstimateReciprocalRoot(uint32_t a) {
  // From 256 on the lowest bit is dropped: 256 and 257 share the estimate 361.
  a = a < 256 ? 2 * a + 1 : 2 * ((a & ~1u) + 1);
  uint32_t b = 512;
  while (uint64_t{a} * (b + 1) * (b + 1) < 1u << 28) ++b;
  return (b + 1) / 2;
}

float ReciprocalRoot(float x) {
  const uint32_t bits = std::bit_cast<uint32_t>(x), size = bits & ~kSign;
  if (size > kInfinity) return std::bit_cast<float>(bits | 0x400000);
  // Zero comes before the sign test, so that -0 gives minus infinity and not a NaN, and before the
  // loop below, which needs a set bit to end.
  if (size == 0) return std::bit_cast<float>(bits | kInfinity);
  if ((bits & kSign) != 0) return std::bit_cast<float>(kQuietNan);
  if (size == kInfinity) return 0;
  int exponent = static_cast<int>(size >> 23);
  uint32_t fraction = size & 0x7FFFFF;
  if (exponent == 0) {
    for (; (fraction & 0x400000) == 0; fraction <<= 1) --exponent;
    fraction = fraction << 1 & 0x7FFFFF;
  }
  // The bias is 127, so an even field means an odd power of two; the mantissa is then doubled to
  // let the exponent halve. For 2 the estimate 361 gives 0.705078125.
  const uint32_t estimate = EstimateReciprocalRoot(exponent % 2 == 0 ? 256 | fraction >> 15 : 128 | fraction >> 16);
  return std::bit_cast<float>(static_cast<uint32_t>((380 - exponent) / 2) << 23 | (estimate & 255) << 15);
}

template <typename Function>
int32_t EachValue(const float* source, float* destination, int32_t n, Function function) {
  if (source == nullptr || destination == nullptr) return kErrorGeneral;
  for (int32_t i = 0; i < n; ++i) destination[i] = function(source[i]);
  return kOk;
}

}  // namespace

double VEC_DistS8(const int8_t* a, const int8_t* b, int32_t n) { return ExactDistance<uint32_t>(a, b, n); }
double VEC_DistU8(const uint8_t* a, const uint8_t* b, int32_t n) { return ExactDistance<uint32_t>(a, b, n); }
// 2^31 - 1 squares of 65535 stay below 2^63, so this sum cannot wrap.
double VEC_DistS16(const int16_t* a, const int16_t* b, int32_t n) { return ExactDistance<uint64_t>(a, b, n); }
double VEC_DistU16(const uint16_t* a, const uint16_t* b, int32_t n) { return ExactDistance<uint64_t>(a, b, n); }
double VEC_DistS32(const int32_t* a, const int32_t* b, int32_t n) { return SingleDistance(a, b, n); }
double VEC_DistU32(const uint32_t* a, const uint32_t* b, int32_t n) { return SingleDistance(a, b, n); }
double VEC_DistF32(const float* a, const float* b, int32_t n) { return SingleDistance(a, b, n); }

// The mark for null is no possible sum: fewer than 2^32 products of at most 65025 stay below 2^48.
uint64_t VEC_DotU8(const uint8_t* a, const uint8_t* b, uint32_t n) {
  if (a == nullptr || b == nullptr) return ~uint64_t{0};
  uint64_t sum = 0;
  for (uint32_t i = 0; i < n; ++i) sum += static_cast<uint64_t>(a[i]) * b[i];
  return sum;
}

int64_t VEC_PopCount(const uint8_t* bytes, int64_t n) {
  if (bytes == nullptr) return kErrorGeneral;
  int64_t count = 0;
  for (int64_t i = 0; i < (n < 0 ? 1 : n); ++i) count += std::popcount(bytes[i]);
  return count;
}

int32_t MATH_ISqrt32(int32_t x) { return x < 0 ? kErrorInvalidArgument : TableRoot(static_cast<uint64_t>(x)); }

int32_t MATH_ISqrt64(int64_t x) {
  if (x < 0) return kErrorInvalidArgument;
  // TableRoot would leave 31 bits from here on: 2^62 would give 128 << 24.
  if (x >> 62 != 0) return std::numeric_limits<int32_t>::max();
  const int64_t high = x >> 32;
  // Everything from 2^32 to 2^33 - 1 thus yields 65536.
  return TableRoot(static_cast<uint64_t>(high >= 1 && high <= 63 ? high << 32 : x));
}

float MATH_FastRsqrtF32(float x) { return ReciprocalRoot(x); }
// Special values survive both steps: 0 becomes infinity and then 0 again, and a negative number
// stays a NaN.
float MATH_FastSqrtF32(float x) { return Reciprocal(ReciprocalRoot(x)); }
float MATH_FastDivF32(float a, float b) { return a * Reciprocal(b); }

int32_t MATH_FastRsqrtArrayF32(const float* source, float* destination, int32_t n) {
  return EachValue(source, destination, n, MATH_FastRsqrtF32);
}

int32_t MATH_FastSqrtArrayF32(const float* source, float* destination, int32_t n) {
  return EachValue(source, destination, n, MATH_FastSqrtF32);
}

int32_t MATH_FastDivArrayF32(const float* source, float* destination, int32_t n, float b) {
  const float reciprocal = Reciprocal(b);
  EachValue(source, destination, n, [reciprocal](float x) { return x * reciprocal; });
  return kOk;
}
