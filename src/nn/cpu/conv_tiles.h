// The one convolution loop: every kernel size, stride and dilation, and matrix products, which are 1 x 1 kernels.
//
// The caller lays the input out so that neighbouring outputs read neighbouring values (see layers/conv.cpp) and says
// where each tap of the kernel finds its value. An output starts with its bias; then each input, tap after tap, is
// added in one fused step. This order holds for every vector length, so that all processors give the same bytes.
#pragma once

#include <cstdint>

namespace nncpu {

// Outputs are computed four at a time. Their weights stand side by side: [four outputs][input][tap][output], and the
// last outputs, when they are fewer, in a block of their own width.
constexpr int kOutputBlock = 4;

struct ConvTiles {
  const float* in;  // the first input's plane
  int64_t inPitch;  // from plane to plane
  int32_t inputs;
  const int32_t* offset;  // one a tap: from an output's place to the value it reads
  int32_t taps;
  const float* weights;
  const float* bias;  // one an output, or null
  int32_t outputs;
  float* out;
  int64_t outPitch;
  int32_t rows, columns;  // of an output plane
  int64_t rowStep;        // from the place of one output row to the next; at least `columns`
};

// Reads up to a vector (at most 64 values) beyond the last value it needs.
void RunConvTiles(const ConvTiles& work);

// The same for one input and one output, as depthwise layers have them.
void RunConvPlane(const ConvTiles& work);

// Brings weights [output][input][tap] into the order above.
template <class At>
void PackConvWeights(int64_t outputs, int64_t depth, float* to, At at) {
  for (int64_t first = 0; first < outputs; first += kOutputBlock) {
    const int64_t width = outputs - first < kOutputBlock ? outputs - first : kOutputBlock;
    for (int64_t k = 0; k < depth; ++k)
      for (int64_t o = 0; o < width; ++o) *to++ = at(first + o, k);
  }
}

}  // namespace nncpu
