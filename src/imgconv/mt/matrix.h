// Dense matrices without gaps between rows. Results: 0; -1 a null matrix. Sizes below 1 are empty loops, and a product
// does not overlap its factors.
#pragma once

#include <cstdint>

// C (m x n) = A (m x k) * B (k x n), rows one after the other. Every float step is one fused multiply-add, from left to
// right, so a product cut into stripes is the same bit for bit. Integers wrap.
int32_t MAT_MulF32(float* c, const float* a, const float* b, int32_t m, int32_t k, int32_t n);
int32_t MAT_MulU32(uint32_t* c, const uint32_t* a, const uint32_t* b, int32_t m, int32_t k, int32_t n);
int32_t MAT_MulS16S32(int64_t* c, const int16_t* a, const int32_t* b, int32_t m, int32_t k, int32_t n);
int32_t MAT_MulAddF32(float* c, const float* a, const float* b, const float* d, int32_t m, int32_t k, int32_t n);

// C (n x m) = X (n x k) * Y (k x m), columns one after the other.
int32_t MAT_MulColF32(float* c, const float* x, const float* y, int32_t n, int32_t k, int32_t m);
int32_t MAT_MulColU32(uint32_t* c, const uint32_t* x, const uint32_t* y, int32_t n, int32_t k, int32_t m);

// Element by element; C may be A or B.
int32_t MAT_AddF32(float* c, const float* a, const float* b, int32_t rows, int32_t columns);
int32_t MAT_SubF32(float* c, const float* a, const float* b, int32_t rows, int32_t columns);
int32_t MAT_ScaleF32(float* c, const float* a, int32_t rows, int32_t columns, float scale);
