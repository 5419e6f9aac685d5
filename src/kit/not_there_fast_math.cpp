#include "kit/fast_math.h"

float BK_FastSqrt(float) { return {}; }
float BK_FastSin(float) { return {}; }
float BK_FastCos(float) { return {}; }
float BK_FastAcos(float) { return {}; }
float BK_FastAtan(float) { return {}; }
float BK_FastExp(float) { return {}; }
float BK_FastLog(float) { return {}; }
float BK_FastPow(float, float) { return {}; }
void BK_InvertMatrix(const float*, float*, int64_t) {}
void BK_InvertMatrixGaussJordan(const float*, float*, int64_t) {}
void BK_MultiplyMatrix(const float*, int64_t, int64_t, const float*, int64_t, int64_t, float*) {}
