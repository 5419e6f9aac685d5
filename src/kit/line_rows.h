// Rows of the guided filters, where one plane is explained by another as a * guide + b in every window, and the
// division that ends every exact mean. Plain loops, built for each kind of processor.
#pragma once

#include <cstdint>

namespace kit {

// (sums[x] + add) / area, toward zero, for signed sums; into unsigned 16-bit means for unsigned ones.
void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, uint8_t* out);
void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, uint16_t* out);
void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, int16_t* out);
void DivideSums(const uint32_t* sums, int32_t add, int64_t area, int64_t count, int32_t* out);

// Window sums of guide, input, guide * guide and guide * input.
struct LineSums {
  const uint32_t *g, *x, *gg, *gx;
};
// a in 256ths.
void FitLine(const LineSums& sums, int64_t area, float eps, int64_t count, int16_t* a, int16_t* b);
// out = in + (a * guide + b - in) * strength / 256, and as many 256ths of that as `weights` say, unless null.
void FollowLine(const int16_t* a, const int16_t* b, const uint8_t* guide, const uint8_t* in, const uint8_t* weights,
                int32_t strength, int64_t count, uint8_t* out);

// The same from means: `a` and `b` come as the means of guide * input and guide * guide.
void FitLine(const uint8_t* guide, const uint8_t* in, float eps, int64_t count, int32_t* a, int32_t* b);
// a and b of pixel x stand at x * step / 256.
void FollowLine(const int32_t* a, const int32_t* b, int32_t step, const uint8_t* guide, const uint8_t* in,
                int32_t strength, int64_t count, uint8_t* out);

}  // namespace kit
