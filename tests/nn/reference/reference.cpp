#include "reference.h"

#include <cmath>
#include <limits>
#include <vector>

#include "nn/cpu/layers/layers.h"

namespace {

using nncpu::Layer;
using nncpu::LayerKind;
using nncpu::Tensor;
using nncpu::WeightLoader;

float& At(const Tensor& t, int64_t c, int64_t y, int64_t x) { return t.data[c * t.pitch + y * t.w + x]; }

// The value at a place that may lie outside: 0, or the nearest one.
float Padded(const Tensor& t, int64_t c, int64_t y, int64_t x, bool repeat) {
  const int64_t iy = std::clamp<int64_t>(y, 0, t.h - 1), ix = std::clamp<int64_t>(x, 0, t.w - 1);
  return repeat || (iy == y && ix == x) ? At(t, c, iy, ix) : 0.0f;
}

template <class Job>
void ForEach(const Tensor& t, Job job) {
  for (int64_t c = 0; c < t.c; ++c)
    for (int64_t y = 0; y < t.h; ++y)
      for (int64_t x = 0; x < t.w; ++x) job(c, y, x);
}

// Weights as they stand in the block: flag, count, values, count, values.
uint32_t LoadPlain(Layer* layer, WeightLoader* loader) {
  const int biasWord = layer->words.kind == nn::kFC ? 0 : 6;
  int32_t flag = 0, count = 0;
  loader->reader.Integer(&flag);
  loader->reader.Integer(&count);
  loader->Copy(count, &layer->weights[0]);
  if (layer->Int(biasWord) != 1) return 0;
  loader->reader.Integer(&count);
  loader->Copy(count, &layer->weights[1]);
  return 0;
}

float Bias(const Layer& layer, int64_t output) {
  return layer.weights[1].data != nullptr ? layer.weights[1].data[output] : 0.0f;
}

uint32_t Conv(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t kh = layer.Int(0), kw = layer.Int(1), groups = layer.Int(7);
  const int64_t inputs = in.c / groups, outputs = out.c / groups;
  ForEach(out, [&](int64_t o, int64_t y, int64_t x) {
    float sum = Bias(layer, o);
    const float* w = layer.weights[0].data + o * inputs * kh * kw;
    for (int64_t i = 0; i < inputs; ++i)
      for (int64_t ky = 0; ky < kh; ++ky)
        for (int64_t kx = 0; kx < kw; ++kx)
          sum += *w++ * Padded(in, o / outputs * inputs + i, y * layer.Int(2) + ky * layer.Int(4) - layer.Int(8),
                               x * layer.Int(3) + kx * layer.Int(5) - layer.Int(10), layer.Int(12) == 1);
    At(out, o, y, x) = sum;
  });
  return 0;
}

uint32_t Deconv(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t kh = layer.Int(0), kw = layer.Int(1), groups = layer.Int(7);
  const int64_t inputs = in.c / groups, outputs = out.c / groups;
  ForEach(out, [&](int64_t o, int64_t y, int64_t x) { At(out, o, y, x) = Bias(layer, o); });
  ForEach(in, [&](int64_t c, int64_t y, int64_t x) {
    for (int64_t o = 0; o < outputs; ++o) {
      const int64_t g = c / inputs, i = c % inputs;
      const int64_t pair = g * inputs * outputs + (layer.framework == 187 ? o * inputs + i : i * outputs + o);
      for (int64_t ky = 0; ky < kh; ++ky) {
        for (int64_t kx = 0; kx < kw; ++kx) {
          const int64_t oy = y * layer.Int(2) + ky * layer.Int(4) - layer.Int(8);
          const int64_t ox = x * layer.Int(3) + kx * layer.Int(5) - layer.Int(10);
          if (oy < 0 || ox < 0 || oy >= out.h || ox >= out.w) continue;
          At(out, g * outputs + o, oy, ox) += At(in, c, y, x) * layer.weights[0].data[(pair * kh + ky) * kw + kx];
        }
      }
    }
  });
  return 0;
}

uint32_t FullyConnected(const Layer& layer) {
  const Tensor& in = *layer.in;
  const float* w = layer.weights[0].data;
  for (int64_t o = 0; o < layer.out->w; ++o) {
    float sum = Bias(layer, o);
    ForEach(in, [&](int64_t c, int64_t y, int64_t x) { sum += At(in, c, y, x) * *w++; });
    layer.out->data[o] = sum;
  }
  return 0;
}

uint32_t Affine(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  ForEach(in, [&](int64_t c, int64_t y, int64_t x) {
    const int64_t which = in.dims == 1 ? x : c;
    At(out, c, y, x) = layer.weights[0].data[which] * At(in, c, y, x) + Bias(layer, which);
  });
  return 0;
}

uint32_t Relu(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int mode = layer.Int(0);
  ForEach(in, [&](int64_t c, int64_t y, int64_t x) {
    const float v = At(in, c, y, x);
    const float slope = layer.weights[0].data[layer.weights[0].count == 1 ? 0 : in.dims == 1 ? x : c];
    const float low = mode == 1 || mode == 2 ? slope * v : 0.0f;
    At(out, c, y, x) = v < 0 ? low : mode > 2 && v > 6 ? 6.0f : v;
  });
  return 0;
}

uint32_t Eltwise(const Layer& layer) {
  const Tensor& out = *layer.out;
  const int operation = layer.Int(0);
  const nncpu::Values& factors = layer.weights[0];
  ForEach(out, [&](int64_t c, int64_t y, int64_t x) {
    float value = 0;
    for (int32_t i = 0; i < layer.inputs; ++i) {
      const Tensor& in = layer.in[i];
      float v = Padded(in, c, y - (out.h - in.h) / 2, x - (out.w - in.w) / 2, true);
      if (operation == 1 && factors.count > 0) v *= factors.data[i];
      if (operation == 3) v *= factors.data[c];
      if (operation == 4) v += factors.data[c];
      value = i == 0 ? v : operation == 0 ? value * v : operation == 1 ? value + v : std::max(value, v);
    }
    At(out, c, y, x) = value;
  });
  return 0;
}

uint32_t Pooling(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const bool global = layer.Int(4) == 1, average = layer.Int(11) == 1;
  const bool pads = layer.Int(10) == 1 && layer.framework != 187;
  const int64_t kw = global ? in.w : layer.Int(2), kh = global ? in.h : layer.Int(3);
  ForEach(out, [&](int64_t c, int64_t y, int64_t x) {
    float value = average ? 0.0f : std::numeric_limits<float>::lowest();
    for (int64_t i = 0; i < kh; ++i) {
      for (int64_t j = 0; j < kw; ++j) {
        const float v = Padded(in, c, y * layer.Int(1) + i - (pads ? layer.Int(5) : 0),
                               x * layer.Int(0) + j - (pads ? layer.Int(7) : 0), !pads || layer.Int(9) == 1);
        value = average ? value + v : std::max(value, v);
      }
    }
    At(out, c, y, x) = average ? value / static_cast<float>(kh * kw) : value;
  });
  return 0;
}

uint32_t Sigmoid(const Layer& layer) {
  ForEach(*layer.in, [&](int64_t c, int64_t y, int64_t x) {
    At(*layer.out, c, y, x) = static_cast<float>(1 / (1 + std::exp(-static_cast<double>(At(*layer.in, c, y, x)))));
  });
  return 0;
}

// Values that are normalised together agree in all but one index.
uint32_t Softmax(const Layer& layer) {
  const Tensor& t = *layer.out;
  const int axis = layer.Int(0);
  const int along = axis == 768 ? 0 : axis == 512 || axis == 770 ? 1 : 2;
  const int64_t size[] = {t.c, t.h, t.w};
  const std::vector<float> before(t.data, t.data + t.Size());
  ForEach(t, [&](int64_t c, int64_t y, int64_t x) {
    int64_t at[] = {c, y, x};
    const float own = At(t, c, y, x);
    double sum = 0;
    for (int64_t i = 0; i < size[along]; ++i) {
      at[along] = i;
      sum += std::exp(static_cast<double>(before[at[0] * t.pitch + at[1] * t.w + at[2]]) - own);
    }
    At(t, c, y, x) = static_cast<float>(1 / sum);
  });
  return 0;
}

uint32_t Lrn(const Layer& layer) {
  const Tensor& t = *layer.out;
  const int64_t n = layer.Int(0);
  const std::vector<float> before(t.data, t.data + t.Size());
  const auto square = [&](int64_t c, int64_t y, int64_t x) {
    if (c < 0 || y < 0 || x < 0 || c >= t.c || y >= t.h || x >= t.w) return 0.0;
    return std::pow(static_cast<double>(before[c * t.pitch + y * t.w + x]), 2);
  };
  const bool across = layer.Int(3) == 0;
  ForEach(t, [&](int64_t c, int64_t y, int64_t x) {
    double sum = 0;
    for (int64_t i = -(n / 2); i < n - n / 2; ++i)
      for (int64_t j = across ? 0 : -(n / 2); j < (across ? 1 : n - n / 2); ++j)
        sum += across ? square(c + i, y, x) : square(c, y + i, x + j);
    const double scale = layer.Real(1) / static_cast<double>(across ? n : n * n);
    At(t, c, y, x) *= static_cast<float>(std::pow(1 + scale * sum, -static_cast<double>(layer.Real(2))));
  });
  return 0;
}

uint32_t DropOut(const Layer& layer) {
  ForEach(*layer.out, [&](int64_t c, int64_t y, int64_t x) { At(*layer.out, c, y, x) *= layer.Real(0); });
  return 0;
}

uint32_t UpSample(const Layer& layer) {
  const nncpu::Values& factors = layer.weights[0];
  ForEach(*layer.out, [&](int64_t c, int64_t y, int64_t x) {
    At(*layer.out, c, y, x) =
        factors.data[factors.count == 1 ? 0 : c] * At(*layer.in, c, y / layer.Int(0), x / layer.Int(0));
  });
  return 0;
}

uint32_t Resize(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int a = layer.Int(0) == 1;
  const float sy = static_cast<float>(in.h - a) / static_cast<float>(out.h - a);
  const float sx = static_cast<float>(in.w - a) / static_cast<float>(out.w - a);
  ForEach(out, [&](int64_t c, int64_t y, int64_t x) {
    const float fy = sy * static_cast<float>(y), fx = sx * static_cast<float>(x);
    const int64_t y0 = std::min<int64_t>(in.h - 1, static_cast<int64_t>(fy));
    const int64_t x0 = std::min<int64_t>(in.w - 1, static_cast<int64_t>(fx));
    const float dy = fy - static_cast<float>(y0), dx = fx - static_cast<float>(x0);
    At(out, c, y, x) = (1 - dy) * (1 - dx) * Padded(in, c, y0, x0, true) +
                       (1 - dy) * dx * Padded(in, c, y0, x0 + 1, true) +
                       dy * (1 - dx) * Padded(in, c, y0 + 1, x0, true) + dy * dx * Padded(in, c, y0 + 1, x0 + 1, true);
  });
  return 0;
}

uint32_t Permute(const Layer& layer) {
  static constexpr int orders[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
  const int* order = orders[layer.Int(0)];
  ForEach(*layer.out, [&](int64_t c, int64_t y, int64_t x) {
    const int64_t to[] = {c, y, x};
    int64_t from[3];
    for (int i = 0; i < 3; ++i) from[order[i]] = to[i];
    At(*layer.out, c, y, x) = At(*layer.in, from[0], from[1], from[2]);
  });
  return 0;
}

// Flatten and Reshape: the n-th value stays the n-th.
uint32_t InOrder(const Layer& layer) {
  std::vector<float> values;
  ForEach(*layer.in, [&](int64_t c, int64_t y, int64_t x) { values.push_back(At(*layer.in, c, y, x)); });
  size_t i = 0;
  ForEach(*layer.out, [&](int64_t c, int64_t y, int64_t x) { At(*layer.out, c, y, x) = values[i++]; });
  return 0;
}

// Concat and Slice: parts lie behind each other along one axis of the whole.
template <bool kJoin>
uint32_t Parts(const Layer& layer) {
  const Tensor* parts = kJoin ? layer.in : layer.out;
  const Tensor& whole = kJoin ? *layer.out : *layer.in;
  const int axis = layer.Int(0) % 256 + 3 - whole.dims;
  int64_t shift[3] = {};
  for (int32_t i = 0; i < (kJoin ? layer.inputs : layer.outputs); ++i) {
    ForEach(parts[i], [&](int64_t c, int64_t y, int64_t x) {
      float &part = At(parts[i], c, y, x), &place = At(whole, c + shift[0], y + shift[1], x + shift[2]);
      if (kJoin)
        place = part;
      else
        part = place;
    });
    const int64_t size[] = {parts[i].c, parts[i].h, parts[i].w};
    shift[axis] += size[axis];
  }
  return 0;
}

uint32_t Shuffle(const Layer& layer) {
  const int64_t groups = layer.Int(0), each = layer.in->c / groups;
  ForEach(*layer.out, [&](int64_t c, int64_t y, int64_t x) {
    At(*layer.out, c, y, x) = At(*layer.in, c % groups * each + c / groups, y, x);
  });
  return 0;
}

uint32_t Normalize(const Layer& layer) {
  const Tensor& in = *layer.in;
  const bool overPlane = layer.Int(0) == 1, overChannels = layer.Int(1) == 1;
  ForEach(in, [&](int64_t c, int64_t y, int64_t x) {
    double sum = layer.Real(3);
    ForEach(in, [&](int64_t i, int64_t j, int64_t k) {
      if ((overChannels || i == c) && (overPlane || (j == y && k == x))) sum += std::pow(double{At(in, i, j, k)}, 2);
    });
    At(*layer.out, c, y, x) =
        static_cast<float>(At(in, c, y, x) * layer.weights[0].data[layer.Int(2) == 1 ? 0 : c] / std::sqrt(sum));
  });
  return 0;
}

// A row of the engine's table with another arithmetic.
struct Plain : LayerKind {
  Plain(nn::Kind kind, uint32_t (*arithmetic)(const Layer&)) : LayerKind(*nncpu::kLayerKinds[kind]) {
    run = arithmetic;
    if (kind == nn::kConv || kind == nn::kDeconv || kind == nn::kFC) load = LoadPlain;
  }
};

const Plain kConv(nn::kConv, Conv), kDeconv(nn::kDeconv, Deconv), kFC(nn::kFC, FullyConnected), kBN(nn::kBN, Affine),
    kScale(nn::kScale, Affine), kRelu(nn::kRelu, Relu), kEltwise(nn::kEltwise, Eltwise),
    kPooling(nn::kPooling, Pooling), kSigmoid(nn::kSigmoid, Sigmoid), kSoftmax(nn::kSoftmax, Softmax),
    kLrn(nn::kLrn, Lrn), kDropOut(nn::kDropOut, DropOut), kUpSample(nn::kUpSample, UpSample),
    kResize(nn::kResizeBilinear, Resize), kPermute(nn::kPermute, Permute), kFlatten(nn::kFlatten, InOrder),
    kReshape(nn::kReshape, InOrder), kConcat(nn::kConcat, Parts<true>), kSlice(nn::kSlice, Parts<false>),
    kShuffle(nn::kShuffleChannel, Shuffle), kNormalize(nn::kNormalize, Normalize);

}  // namespace

// The first layer and the detector's last ones have one form only; their results are compared with known numbers.
const LayerKind* const kPlainKinds[nn::kKinds] = {
    &kBN,
    &kConv,
    &kDropOut,
    &kEltwise,
    &kFC,
    &kLrn,
    &kPooling,
    &kRelu,
    &kSoftmax,
    &kDeconv,
    &nncpu::kInpImgLayer,
    &kConcat,
    &kScale,
    &nncpu::kRoiPoolLayer,
    &kSigmoid,
    nullptr,
    &kUpSample,
    &kSlice,
    &kNormalize,
    &kFlatten,
    &nncpu::kDetectionOutputLayer,
    &kReshape,
    nullptr,
    &nncpu::kPriorBoxLayer,
    &kShuffle,
    nullptr,
    &kPermute,
    &kResize,
    &nncpu::kProposalLayer,
};
