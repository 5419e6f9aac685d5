#include "face/attributes/layers.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "nn/cpu/conv_tiles.h"
#include "nn/cpu/dots.h"

namespace {

constexpr float kMostSide = 4096;  // of kernels, strides, pads and planes

bool InRange(const FAN_Layer& layer, int first, int last, float least) {
  return std::all_of(layer.field + first, layer.field + last + 1,
                     [&](float f) { return f >= least && f <= kMostSide; });
}

void LoadAsIs(const FAN_Layer& layer, const float* from, float* to) { std::copy_n(from, layer.weight_count, to); }

bool SameShape(FAN_Layer* layer) {
  layer->out = layer->in;
  return true;
}

template <typename Function>
void Each(const FAN_Layer& layer, Function function) {
  const float* x = layer.bottom(0).data;
  float* y = layer.top(0);
  for (int64_t i = 0; i < layer.out.size(); ++i) y[i] = function(x[i]);
}

// `function_of` gives the function of one channel.
template <typename FunctionOf>
void EachChannel(const FAN_Layer& layer, FunctionOf function_of) {
  const int64_t plane = static_cast<int64_t>(layer.in.h) * layer.in.w;
  for (int32_t c = 0; c < layer.in.c; ++c) {
    const auto function = function_of(c);
    const float* x = layer.bottom(0).data + c * plane;
    float* y = layer.top(0) + c * plane;
    for (int64_t i = 0; i < plane; ++i) y[i] = function(x[i]);
  }
}

// Input: C, H, W, scale.

bool InputShape(FAN_Layer* layer) {
  if (!InRange(*layer, 0, 2, 1)) return false;
  layer->out = {layer->Int(0), layer->Int(1), layer->Int(2)};
  return true;
}

void FAN_Input(const FAN_Layer& layer) {
  for (int64_t i = 0; i < layer.out.size(); ++i) layer.top(0)[i] = layer.field[3] * layer.image[i];
}

// Convolution: groups, outputs, kernel height and width, pads, strides, bias flag. A column of the matrix holds what
// one output reads, so that the convolution is a product of matrices.

struct Kernel {
  explicit Kernel(const FAN_Layer& l)
      : groups(l.Int(0)),
        outputs(l.Int(1)),
        h(l.Int(2)),
        w(l.Int(3)),
        pad_y(l.Int(4)),
        pad_x(l.Int(5)),
        stride_y(l.Int(6)),
        stride_x(l.Int(7)),
        bias(l.field[8] != 0) {}
  int32_t groups, outputs, h, w, pad_y, pad_x, stride_y, stride_x;
  bool bias;
  bool plain() const { return h == 1 && w == 1 && stride_y == 1 && stride_x == 1 && pad_y == 0 && pad_x == 0; }
};

bool ConvolutionShape(FAN_Layer* layer) {
  if (!InRange(*layer, 0, 3, 1) || !InRange(*layer, 4, 5, 0) || !InRange(*layer, 6, 7, 1)) return false;
  const Kernel k(*layer);
  const face::LayerShape& in = layer->in;
  if (in.c % k.groups != 0 || k.outputs % k.groups != 0) return false;
  const int32_t down = in.h + 2 * k.pad_y - k.h, across = in.w + 2 * k.pad_x - k.w;
  if (down < 0 || across < 0) return false;
  layer->out = {k.outputs, down / k.stride_y + 1, across / k.stride_x + 1};
  const int64_t taps = static_cast<int64_t>(k.h) * k.w;
  layer->weight_count = k.outputs * taps * (in.c / k.groups) + (k.bias ? k.outputs : 0);
  layer->scratch = k.plain() ? 0 : taps * in.c * layer->out.h * layer->out.w;
  return true;
}

void LoadConvolution(const FAN_Layer& layer, const float* from, float* to) {
  const Kernel k(layer);
  const int64_t depth = static_cast<int64_t>(k.h) * k.w * (layer.in.c / k.groups), outputs = k.outputs / k.groups;
  for (int32_t g = 0; g < k.groups; ++g, from += outputs * depth, to += outputs * depth)
    nncpu::PackConvWeights(outputs, depth, to, [&](int64_t o, int64_t i) { return from[o * depth + i]; });
  if (k.bias) std::copy_n(from, k.outputs, to);
}

// im2col: the values under the kernel, one column per output.
void FillColumns(const FAN_Layer& layer, const Kernel& k) {
  const face::LayerShape &in = layer.in, &out = layer.out;
  float* to = layer.work;
  for (int32_t c = 0; c < in.c; ++c) {
    const float* plane = layer.bottom(0).data + static_cast<int64_t>(c) * in.h * in.w;
    for (int32_t ky = 0; ky < k.h; ++ky) {
      for (int32_t kx = 0; kx < k.w; ++kx) {
        for (int32_t y = 0; y < out.h; ++y, to += out.w) {
          const int32_t row = y * k.stride_y - k.pad_y + ky, start = kx - k.pad_x;
          // Outputs whose tap lies in the input.
          const int32_t first = start < 0 ? std::min((-start + k.stride_x - 1) / k.stride_x, out.w) : 0;
          const int32_t end = start < in.w ? std::clamp((in.w - 1 - start) / k.stride_x + 1, first, out.w) : first;
          if (row < 0 || row >= in.h) {
            std::fill_n(to, out.w, 0.0f);
            continue;
          }
          const float* from = plane + static_cast<int64_t>(row) * in.w + start;
          std::fill_n(to, first, 0.0f);
          if (k.stride_x == 1)
            std::copy(from + first, from + end, to + first);
          else
            for (int32_t x = first; x < end; ++x) to[x] = from[x * k.stride_x];
          std::fill(to + end, to + out.w, 0.0f);
        }
      }
    }
  }
}

void FAN_Conv(const FAN_Layer& layer) {
  const Kernel k(layer);
  if (!k.plain()) FillColumns(layer, k);
  const int32_t columns = layer.out.h * layer.out.w, outputs = k.outputs / k.groups;
  const int32_t depth = k.h * k.w * (layer.in.c / k.groups), no_offset = 0;
  for (int32_t g = 0; g < k.groups; ++g) {
    nncpu::ConvTiles work{};
    work.in = (k.plain() ? layer.bottom(0).data : layer.work) + static_cast<int64_t>(g) * depth * columns;
    work.inPitch = work.outPitch = work.rowStep = columns;
    work.inputs = depth;
    work.offset = &no_offset;
    work.taps = 1;
    work.weights = layer.weights + static_cast<int64_t>(g) * outputs * depth;
    work.bias = k.bias ? layer.weights + static_cast<int64_t>(k.outputs) * depth + g * outputs : nullptr;
    work.outputs = outputs;
    work.out = layer.top(0) + static_cast<int64_t>(g) * outputs * columns;
    work.rows = 1;
    work.columns = columns;
    nncpu::RunConvTiles(work);
  }
}

// Pooling: method (0 maximum, 1 mean), whole-input flag; without it kernel, pads and strides.

struct Window {
  explicit Window(const FAN_Layer& l) {
    if (l.field[1] != 0) {
      h = l.in.h, w = l.in.w;
    } else {
      h = l.Int(2), w = l.Int(3), pad_y = l.Int(4), pad_x = l.Int(5), stride_y = l.Int(6), stride_x = l.Int(7);
    }
  }
  int32_t h = 1, w = 1, pad_y = 0, pad_x = 0, stride_y = 1, stride_x = 1;
};

int32_t PooledSize(int32_t size, int32_t pad, int32_t kernel, int32_t stride, bool padded) {
  const int32_t steps =
      static_cast<int32_t>(std::ceil(static_cast<float>(size + 2 * pad - kernel) / static_cast<float>(stride))) + 1;
  return padded && (steps - 1) * stride >= size + pad ? steps - 1 : steps;
}

bool PoolingShape(FAN_Layer* layer) {
  if (layer->field[0] != 0 && layer->field[0] != 1) return false;
  if (layer->field[1] == 0 && (!InRange(*layer, 2, 3, 1) || !InRange(*layer, 4, 5, 0) || !InRange(*layer, 6, 7, 1)))
    return false;
  const Window k(*layer);
  const face::LayerShape& in = layer->in;
  if (in.h + 2 * k.pad_y < k.h || in.w + 2 * k.pad_x < k.w) return false;
  const bool padded = k.pad_y != 0 || k.pad_x != 0;
  layer->out = {in.c, PooledSize(in.h, k.pad_y, k.h, k.stride_y, padded),
                PooledSize(in.w, k.pad_x, k.w, k.stride_x, padded)};
  return true;
}

void FAN_Pool(const FAN_Layer& layer) {
  const Window k(layer);
  const face::LayerShape &in = layer.in, &out = layer.out;
  float* to = layer.top(0);
  for (int32_t c = 0; c < in.c; ++c) {
    const float* plane = layer.bottom(0).data + static_cast<int64_t>(c) * in.h * in.w;
    for (int32_t y = 0; y < out.h; ++y) {
      for (int32_t x = 0; x < out.w; ++x) {
        const int32_t top = y * k.stride_y - k.pad_y, left = x * k.stride_x - k.pad_x;
        float most = -3.4028235e38f, sum = 0;
        int32_t count = 0;
        for (int32_t v = std::max(top, 0); v < std::min(top + k.h, in.h); ++v) {
          for (int32_t u = std::max(left, 0); u < std::min(left + k.w, in.w); ++u, ++count) {
            const float value = plane[static_cast<int64_t>(v) * in.w + u];
            most = std::max(most, value);
            sum += value;
          }
        }
        *to++ = layer.field[0] == 0 ? most : count > 0 ? sum / static_cast<float>(count) : 0;
      }
    }
  }
}

// Inner product: outputs, bias flag.

bool ProductShape(FAN_Layer* layer) {
  if (!(layer->field[0] >= 1 && layer->field[0] <= 65536)) return false;
  layer->out = {layer->Int(0), 1, 1};
  layer->weight_count = layer->out.c * (layer->in.size() + (layer->field[1] != 0 ? 1 : 0));
  return true;
}

void FAN_InnerProduct(const FAN_Layer& layer) {
  const int64_t inputs = layer.in.size(), outputs = layer.out.c;
  nncpu::DotPlanes(layer.bottom(0).data, 1, inputs, inputs, layer.weights,
                   layer.field[1] != 0 ? layer.weights + outputs * inputs : nullptr, layer.top(0), outputs);
}

void FAN_ReLU(const FAN_Layer& layer) {
  Each(layer, [](float x) { return x > 0 ? x : 0; });
}

void FAN_Sigmoid(const FAN_Layer& layer) {
  Each(layer, [](float x) { return static_cast<float>(1 / (std::exp(-static_cast<double>(x)) + 1)); });
}

void FAN_Softmax(const FAN_Layer& layer) {
  const int64_t plane = static_cast<int64_t>(layer.in.h) * layer.in.w;
  for (int64_t i = 0; i < plane; ++i) {
    const float* x = layer.bottom(0).data + i;
    float *y = layer.top(0) + i, most = x[0], sum = 0;
    for (int32_t c = 1; c < layer.in.c; ++c) most = std::max(most, x[c * plane]);
    for (int32_t c = 0; c < layer.in.c; ++c) {
      y[c * plane] = static_cast<float>(std::exp(static_cast<double>(x[c * plane] - most)));
      sum += y[c * plane];
    }
    for (int32_t c = 0; c < layer.in.c; ++c) y[c * plane] /= sum;
  }
}

bool ArgMaxShape(FAN_Layer* layer) {
  layer->out = {1, layer->in.h, layer->in.w};
  return true;
}

void FAN_ArgMax(const FAN_Layer& layer) {
  const int64_t plane = static_cast<int64_t>(layer.in.h) * layer.in.w;
  for (int64_t i = 0; i < plane; ++i) {
    const float* x = layer.bottom(0).data + i;
    int32_t best = 0;
    for (int32_t c = 1; c < layer.in.c; ++c)
      if (x[c * plane] > x[best * plane]) best = c;
    layer.top(0)[i] = static_cast<float>(best);
  }
}

void FAN_Split(const FAN_Layer& layer) {
  for (int32_t t = 0; t < layer.top_count; ++t)
    if (layer.top(t) != layer.bottom(0).data) std::copy_n(layer.bottom(0).data, layer.in.size(), layer.top(t));
}

bool ConcatShape(FAN_Layer* layer) {
  layer->out = {0, layer->in.h, layer->in.w};
  for (int32_t i = 0; i < layer->bottom_count; ++i) {
    const face::LayerShape& shape = layer->bottom(i).shape;
    if (shape.h != layer->in.h || shape.w != layer->in.w || layer->out.c > kMostSide) return false;
    layer->out.c += shape.c;
  }
  return true;
}

void FAN_Concat(const FAN_Layer& layer) {
  float* to = layer.top(0);
  for (int32_t i = 0; i < layer.bottom_count; ++i)
    to = std::copy_n(layer.bottom(i).data, layer.bottom(i).shape.size(), to);
}

// Local response normalisation: size, alpha, beta.

bool LrnShape(FAN_Layer* layer) {
  layer->out = layer->in;
  layer->scratch = layer->in.size();
  return layer->field[0] >= 1 && layer->field[0] <= kMostSide;
}

void FAN_LRN(const FAN_Layer& layer) {
  const int64_t plane = static_cast<int64_t>(layer.in.h) * layer.in.w;
  const int32_t half = (layer.Int(0) - 1) / 2;
  const float *x = layer.bottom(0).data, share = layer.field[1] / layer.field[0];
  for (int32_t c = 0; c < layer.in.c; ++c) {
    for (int64_t i = 0; i < plane; ++i) {
      float squares = 0;
      for (int32_t k = std::max(c - half, 0); k <= std::min(c + half, layer.in.c - 1); ++k)
        squares += x[k * plane + i] * x[k * plane + i];
      layer.work[c * plane + i] = static_cast<float>(std::pow(1.0 + share * squares, layer.field[2]));
    }
  }
  for (int64_t i = 0; i < layer.in.size(); ++i) layer.top(0)[i] = x[i] / layer.work[i];
}

// Scales, shifts, means and variances, one of each a channel.

bool NormAffineShape(FAN_Layer* layer) {
  layer->weight_count = 4 * static_cast<int64_t>(layer->in.c);
  return SameShape(layer);
}

void FAN_BNAffine(const FAN_Layer& layer) {
  const int32_t n = layer.in.c;
  EachChannel(layer, [&](int32_t c) {
    const float *w = layer.weights + c, scale = w[0], shift = w[n], mean = w[2 * n];
    const auto divisor = static_cast<float>(std::sqrt(w[3 * n] + 1e-14));
    return [=](float x) { return shift + scale * (x - mean) / divisor; };
  });
}

// Epsilon. Means and variances, then what both were multiplied by.

bool BatchNormShape(FAN_Layer* layer) {
  layer->weight_count = 2 * static_cast<int64_t>(layer->in.c) + 1;
  return SameShape(layer);
}

void FAN_BatchNorm(const FAN_Layer& layer) {
  const int32_t n = layer.in.c;
  const float sum = layer.weights[2 * n], factor = sum != 0 ? 1 / sum : 0;
  EachChannel(layer, [&](int32_t c) {
    const float mean = layer.weights[c] * factor;
    const double divisor = std::sqrt(static_cast<double>(layer.weights[n + c] * factor + layer.field[0]));
    return [=](float x) { return static_cast<float>((x - mean) / divisor); };
  });
}

// Bias flag.

bool ScaleShape(FAN_Layer* layer) {
  layer->weight_count = static_cast<int64_t>(layer->in.c) * (layer->field[0] != 0 ? 2 : 1);
  return SameShape(layer);
}

void FAN_Scale(const FAN_Layer& layer) {
  EachChannel(layer, [&](int32_t c) {
    const float scale = layer.weights[c], bias = layer.field[0] != 0 ? layer.weights[layer.in.c + c] : 0;
    return [=](float x) { return scale * x + bias; };
  });
}

// Operation: 0 product, 1 sum, 2 maximum.

bool EltwiseShape(FAN_Layer* layer) {
  const float operation = layer->field[0];
  for (int32_t i = 0; i < layer->bottom_count; ++i)
    if (layer->bottom(i).shape != layer->in) return false;
  return (operation == 0 || operation == 1 || operation == 2) && SameShape(layer);
}

void FAN_Eltwise(const FAN_Layer& layer) {
  constexpr int64_t kBlock = 256;  // the output may be one of the inputs
  float y[kBlock];
  for (int64_t first = 0; first < layer.out.size(); first += kBlock) {
    const int64_t count = std::min(kBlock, layer.out.size() - first);
    std::copy_n(layer.bottom(0).data + first, count, y);
    for (int32_t b = 1; b < layer.bottom_count; ++b) {
      const float* x = layer.bottom(b).data + first;
      if (layer.field[0] == 0)
        for (int64_t i = 0; i < count; ++i) y[i] *= x[i];
      else if (layer.field[0] == 1)
        for (int64_t i = 0; i < count; ++i) y[i] += x[i];
      else
        for (int64_t i = 0; i < count; ++i) y[i] = x[i] > y[i] ? x[i] : y[i];
    }
    std::copy_n(y, count, layer.top(0) + first);
  }
}

constexpr face::LayerRow kKinds[] = {
    {face::LayerKind::kInput, 4, false, InputShape, LoadAsIs, FAN_Input},
    {face::LayerKind::kConvolution, 9, false, ConvolutionShape, LoadConvolution, FAN_Conv},
    {face::LayerKind::kPooling, 8, false, PoolingShape, LoadAsIs, FAN_Pool},
    {face::LayerKind::kInnerProduct, 2, false, ProductShape, LoadAsIs, FAN_InnerProduct},
    {face::LayerKind::kRelu, 0, true, SameShape, LoadAsIs, FAN_ReLU},
    {face::LayerKind::kSigmoid, 0, true, SameShape, LoadAsIs, FAN_Sigmoid},
    {face::LayerKind::kSoftmax, 0, true, SameShape, LoadAsIs, FAN_Softmax},
    {face::LayerKind::kArgMax, 0, false, ArgMaxShape, LoadAsIs, FAN_ArgMax},
    {face::LayerKind::kOutput, 0, true, SameShape, LoadAsIs, FAN_Split},
    {face::LayerKind::kSplit, 0, true, SameShape, LoadAsIs, FAN_Split},
    {face::LayerKind::kConcat, 0, false, ConcatShape, LoadAsIs, FAN_Concat},
    {face::LayerKind::kLrn, 3, true, LrnShape, LoadAsIs, FAN_LRN},
    {face::LayerKind::kNormAffine, 0, true, NormAffineShape, LoadAsIs, FAN_BNAffine},
    {face::LayerKind::kBatchNorm, 1, true, BatchNormShape, LoadAsIs, FAN_BatchNorm},
    {face::LayerKind::kScale, 1, true, ScaleShape, LoadAsIs, FAN_Scale},
    {face::LayerKind::kEltwise, 1, true, EltwiseShape, LoadAsIs, FAN_Eltwise},
};

}  // namespace

const face::LayerRow* face::LayerRowOf(int32_t kind) {
  for (const face::LayerRow& row : kKinds)
    if (static_cast<int32_t>(row.kind) == kind) return &row;
  return nullptr;
}
