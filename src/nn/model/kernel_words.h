// The words that convolution and deconvolution begin with, in both dialects.
#pragma once

#include "nn/model/description.h"

namespace nn {

template <class Number>
struct KernelWords {
  explicit KernelWords(const LayerRecord& layer)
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
  Number kernelH, kernelW, strideH, strideW, dilationH, dilationW;
  bool hasBias;
  Number groups, top, bottom, left, right;
};

}  // namespace nn
