// Vector loops over runs of values. `in` and `out` may be the same run.
#pragma once

#include <cstdint>

namespace nncpu {

constexpr float kNoAddend = -0.0f;                                                       // keeps the sign of a zero
void AffineRun(const float* in, float* out, int64_t count, float factor, float addend);  // one rounding
void AffineEach(const float* in, float* out, int64_t count, const float* factors, const float* addends);
void AddRuns(const float* a, const float* b, float* out, int64_t count);
void MaxRuns(const float* a, const float* b, float* out, int64_t count);
void ClampRun(const float* in, float* out, int64_t count, float low, float high);
void SlopeRun(const float* in, float* out, int64_t count, float slope);  // v below 0 becomes slope * v
// Copies `rows` rows of `count` values, taken every `stride` values (1, 2, ...) from the input. Reads whole vectors.
void CopyRows(const float* in, int64_t inStep, int64_t stride, float* out, int64_t outStep, int64_t count,
              int64_t rows);

}  // namespace nncpu
