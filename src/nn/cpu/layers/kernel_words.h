// The words that convolution and deconvolution begin with.
#pragma once

#include "nn/cpu/layers/layers.h"

namespace nncpu {

struct KernelWords {
  explicit KernelWords(const Layer& layer)
      : kernelH(layer.Int(0)),
        kernelW(layer.Int(1)),
        strideH(layer.Int(2)),
        strideW(layer.Int(3)),
        dilationH(layer.Int(4)),
        dilationW(layer.Int(5)),
        hasBias(layer.Int(6) == 1),
        groups(layer.Int(7)),
        top(layer.Int(8)),
        bottom(layer.Int(9)),
        left(layer.Int(10)),
        right(layer.Int(11)) {}
  int64_t kernelH, kernelW, strideH, strideW, dilationH, dilationW;
  bool hasBias;
  int64_t groups, top, bottom, left, right;

  int64_t Taps() const { return Times({kernelH, kernelW}); }
  bool Sound() const {
    const auto [least, most] = std::minmax({kernelH, kernelW, strideH, strideW, dilationH, dilationW, groups});
    return least >= 1 && most < kMostSide && std::max({top, bottom, left, right}) < kMostSide;
  }
};

inline uint32_t CheckKernelWords(const Layer& layer) { return KernelWords(layer).Sound() ? 0 : kRavelBadModel; }

}  // namespace nncpu
