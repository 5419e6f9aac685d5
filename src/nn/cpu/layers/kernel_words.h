// What convolution and deconvolution have in common.
#pragma once

#include "nn/cpu/layers/layers.h"
#include "nn/model/kernel_words.h"

namespace nncpu {

struct KernelWords : nn::KernelWords<int64_t> {
  explicit KernelWords(const Layer& layer) : nn::KernelWords<int64_t>(layer.words) {}
  int64_t Taps() const { return Times({kernelH, kernelW}); }
  bool Sound() const {
    const auto [least, most] = std::minmax({kernelH, kernelW, strideH, strideW, dilationH, dilationW, groups});
    return least >= 1 && most < kMostSide && std::max({top, bottom, left, right}) < kMostSide;
  }
};

inline uint32_t CheckKernelWords(const Layer& layer) { return KernelWords(layer).Sound() ? 0 : kRavelBadModel; }

}  // namespace nncpu
