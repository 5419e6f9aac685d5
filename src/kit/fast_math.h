// Table-driven mathematics in single precision, the same on every machine. Angles are radians; quarter-degree steps.
// Any argument gives a finite result. And small matrices, row by row.
#pragma once

#include <cstdint>

float BK_FastSqrt(float x);  // 0 below 1e-6
float BK_FastSin(float x);
float BK_FastCos(float x);
float BK_FastAcos(float x);
float BK_FastAtan(float x);
float BK_FastExp(float x);           // 0 below -88
float BK_FastLog(float x);           // -88 for x <= 0
float BK_FastPow(float x, float y);  // 0 for x = 0; the fraction of y does not count for x < 0

// n x n. `destination` may be `source`. A singular matrix of 2 or 3 rows writes nothing, nor does n above 256.
void BK_InvertMatrix(const float* source, float* destination, int64_t n);
void BK_InvertMatrixGaussJordan(const float* source, float* destination, int64_t n);
// c (rows x columns) = a (rows x inner) * b (inner x columns).
void BK_MultiplyMatrix(const float* a, int64_t rows, int64_t inner, const float* b, int64_t reserved, int64_t columns,
                       float* c);
