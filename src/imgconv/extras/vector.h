// Distances between vectors, and quick roots and reciprocals.
#pragma once

#include <cstdint>

// Euclidean distance. Integers of 8 and 16 bits are summed exactly (8 bits: modulo 2^32), the others in single
// precision, in four lanes. 0 for n below 1.
double VEC_DistS8(const int8_t* a, const int8_t* b, int32_t n);
double VEC_DistU8(const uint8_t* a, const uint8_t* b, int32_t n);
double VEC_DistS16(const int16_t* a, const int16_t* b, int32_t n);
double VEC_DistU16(const uint16_t* a, const uint16_t* b, int32_t n);
double VEC_DistS32(const int32_t* a, const int32_t* b, int32_t n);
double VEC_DistU32(const uint32_t* a, const uint32_t* b, int32_t n);
double VEC_DistF32(const float* a, const float* b, int32_t n);

uint64_t VEC_DotU8(const uint8_t* a, const uint8_t* b, uint32_t n);  // all bits set for a null vector
int64_t VEC_PopCount(const uint8_t* bytes, int64_t n);  // -1 for null; a negative n counts the first byte only

// Roots from a table, right to about 8 bits; -2 below 0. The 64-bit one ignores the low word from 2^32 to 2^38.
int32_t MATH_ISqrt32(int32_t x);
int32_t MATH_ISqrt64(int64_t x);

// The estimates of the Arm processor (8 bits), on every machine the same.
float MATH_FastRsqrtF32(float x);
float MATH_FastSqrtF32(float x);
float MATH_FastDivF32(float a, float b);
int32_t MATH_FastRsqrtArrayF32(const float* source, float* destination, int32_t n);  // -1 for a null array
int32_t MATH_FastSqrtArrayF32(const float* source, float* destination, int32_t n);
int32_t MATH_FastDivArrayF32(const float* source, float* destination, int32_t n, float b);
