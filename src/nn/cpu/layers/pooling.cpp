// The largest or the mean value of a window, or of a whole plane.
#include <algorithm>
#include <cmath>

#include "nn/cpu/border.h"
#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

struct Words {
  explicit Words(const Layer& layer)
      : strideW(layer.Int(0)),
        strideH(layer.Int(1)),
        kernelW(layer.Int(2)),
        kernelH(layer.Int(3)),
        global(layer.Int(4) == 1),
        pads{layer.Int(5), layer.Int(6), layer.Int(7), layer.Int(8), layer.Int(9), 0.0f},
        padFlag(layer.Int(10) == 1),
        padded(padFlag && layer.framework != 187),
        method(layer.Int(11)) {}
  int32_t strideW, strideH, kernelW, kernelH;
  bool global;
  Pads pads;
  bool padFlag, padded;  // framework 187 has no pads: its outputs say where windows lie
  int32_t method;        // 0 the largest, 1 the mean
};

bool Sound(int32_t value) { return value >= 1 && value < kMostSide; }

uint32_t Check(const Layer& layer) {
  const Words k(layer);
  const auto [least, most] = std::minmax({k.pads.top, k.pads.bottom, k.pads.left, k.pads.right});
  const bool sound = Sound(k.strideW) && Sound(k.strideH) && Sound(k.kernelW) && Sound(k.kernelH) &&
                     least > -kMostSide && most < kMostSide;
  return k.global || sound ? 0 : kRavelBadModel;
}

// Outputs along an axis, as the framework that trained the network counts them.
int64_t Steps(int32_t framework, int64_t size, int64_t pads, int64_t kernel, int64_t stride) {
  const float steps = static_cast<float>(size + pads - kernel) / static_cast<float>(stride);
  return SaturatingTruncate<int32_t>(framework == 17 ? std::floor(steps) : std::ceil(steps)) + int64_t{1};
}

uint32_t Shape(const Layer& layer) {
  const Words k(layer);
  const Tensor &in = *layer.in, &out = *layer.out;
  if (k.global || layer.framework == 187) return 0;
  if (layer.framework != 170 && layer.framework != 17) {
    Log("ERROR: Training Frame Only Support (Caffe, Tensorflow, Pytorch, Maxnet) .\n");
    return 36;
  }
  const int64_t h = Steps(layer.framework, in.h, int64_t{k.pads.top} + k.pads.bottom, k.kernelH, k.strideH);
  const int64_t w = Steps(layer.framework, in.w, int64_t{k.pads.left} + k.pads.right, k.kernelW, k.strideW);
  if (out.h == h && out.w == w) return 0;
  Log("POOL Feature-Map Size Err! %d %d %d %d %d %d Pad:%d %d %d %d Knl:%d %d Std: %d %d \n", in.h, in.w, out.h, out.w,
      static_cast<int>(h), static_cast<int>(w), k.pads.top, k.pads.bottom, k.pads.left, k.pads.right, k.kernelH,
      k.kernelW, k.strideH, k.strideW);
  return kRavelBadModel;
}

// The part of the input that the windows cover; where it is larger than the input, they read a bordered copy.
struct Extent {
  int64_t h, w;
  bool copied;
  uint32_t code = 0;

  Extent(const Layer& layer, const Words& k) {
    const Tensor &in = *layer.in, &out = *layer.out;
    h = k.kernelH + (out.h - int64_t{1}) * k.strideH;
    w = k.kernelW + (out.w - int64_t{1}) * k.strideW;
    if (layer.framework == 187) {
      const auto steps = [](int64_t size, int64_t stride) { return (size + stride - 1) / stride; };
      const bool inside = in.w >= k.kernelW && in.h >= k.kernelH && steps(in.w - k.kernelW + 1, k.strideW) == out.w &&
                          steps(in.h - k.kernelH + 1, k.strideH) == out.h;
      const bool same = steps(in.h, k.strideH) == out.h && steps(in.w, k.strideW) == out.w;
      if (!inside && !same) code = 36;
    }
    copied = h > in.h || w > in.w;
    h = std::max(h, int64_t{in.h} + (k.padded ? k.pads.top : 0));
    w = std::max(w, int64_t{in.w} + (k.padded ? k.pads.left : 0));
  }
  int64_t Pitch() const { return RoundUp(Times({h, w}), 4); }
};

int64_t Scratch(const Layer& layer) {
  const Words k(layer);
  if (k.global) return 0;
  const Extent extent(layer, k);
  return extent.copied ? Times({extent.Pitch(), layer.in->c}) : 0;
}

// Rows and columns known while compiling make the loop over an output row one of vectors.
template <bool kMax, int kW = 0, int kH = 0, int kStep = 0>
void PoolRow(const float* from, int64_t width, const Words& k, float* to, int32_t count) {
  const int32_t w = kW != 0 ? kW : k.kernelW, h = kH != 0 ? kH : k.kernelH, step = kStep != 0 ? kStep : k.strideW;
  for (int32_t x = 0; x < count; ++x, from += step) {
    float value = kMax ? from[0] : 0.0f;
    for (int32_t i = 0; i < h; ++i) {
      for (int32_t j = 0; j < w; ++j) {
        const float other = from[i * width + j];
        value = kMax ? (value > other ? value : other) : value + other;
      }
    }
    to[x] = value;
  }
}

using Row = void (*)(const float*, int64_t, const Words&, float*, int32_t);

struct Window {
  int method, w, h, strideW, strideH;
  Row row;
  // Factors in place of a division: of the outputs taken four at a time, and of the last ones of a row (0: divide).
  float factor;
  double lastFactor;
};

constexpr Window kWindows[] = {
    {1, 2, 2, 2, 2, PoolRow<false, 2, 2, 2>, 0.25f, 0.25},
    {1, 3, 3, 2, 2, PoolRow<false, 3, 3, 2>, 0.11111f, 0.0},
    {1, 3, 3, 1, 1, PoolRow<false, 3, 3, 1>, 0.111111f, 0.11111},
    {1, 4, 5, 4, 4, PoolRow<false, 4, 5, 4>, 0.05f, 0.05f},
    {0, 2, 2, 2, 2, PoolRow<true, 2, 2, 2>, 0, 0},
    {0, 3, 3, 2, 2, PoolRow<true, 3, 3, 2>, 0, 0},
    {0, 3, 3, 1, 1, PoolRow<true, 3, 3, 1>, 0, 0},
    {0, 5, 5, 1, 1, PoolRow<true, 5, 5, 1>, 0, 0},
};

Window WindowFor(const Words& k) {
  for (const Window& window : kWindows)
    if (window.method == k.method && window.w == k.kernelW && window.h == k.kernelH && window.strideW == k.strideW &&
        window.strideH == k.strideH)
      return window;
  return {k.method, 0, 0, 0, 0, k.method == 0 ? PoolRow<true> : PoolRow<false>, 0, 0};
}

void Mean(const Window& window, float cells, float* row, int32_t count) {
  const int32_t fours = window.factor != 0.0f ? count / 4 * 4 : 0;
  for (int32_t x = 0; x < fours; ++x) row[x] *= window.factor;
  for (int32_t x = fours; x < count; ++x)
    row[x] = window.lastFactor != 0.0 ? static_cast<float>(row[x] * window.lastFactor) : row[x] / cells;
}

// Four running sums over blocks of eight, then the rest: this order is part of the result.
float MeanOfPlane(const float* values, int64_t count) {
  float lane[4] = {};
  const int64_t whole = count / 8 * 8;
  for (int64_t i = 0; i < whole; i += 8)
    for (int j = 0; j < 4; ++j) lane[j] = (lane[j] + values[i + j]) + values[i + 4 + j];
  float sum = ((lane[0] + lane[1]) + lane[2]) + lane[3];
  for (int64_t i = whole; i < count; ++i) sum += values[i];
  return sum / static_cast<float>(count);
}

uint32_t RunGlobal(const Layer& layer, const Words& k) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t channels = Channels(out), step = out.dims == 1 ? 1 : out.pitch;
  if (in.c != channels || k.method < 0 || k.method > 1) {
    Log("iInpOriHgt: %d, iInpOriWth: %d, size: %d, iInpOriChnl: %d, %s: %d\n", in.h, in.w, static_cast<int>(in.Plane()),
        in.c, out.dims == 1 ? "pstOutVec->iVectLenth" : "pstOutImg->iImgChnl", static_cast<int>(channels));
    return 36;
  }
  for (int64_t c = 0; c < channels; ++c) {
    const float* plane = in.data + c * in.pitch;
    out.data[c * step] = k.method == 1 ? MeanOfPlane(plane, in.Plane()) : *std::max_element(plane, plane + in.Plane());
  }
  return 0;
}

uint32_t CheckRun(const Layer& layer, const Words& k) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (in.c != out.c) {
    Log("iInH: %d, iInW: %d, iOutH: %d, iOutW: %d, iStrideWth: %d, iStrideHgt: %d, iKernelWth: %d, iKernelHgt: %d, "
        "iInCh: %d, iOutCh: %d\n",
        in.h, in.w, out.h, out.w, k.strideW, k.strideH, k.kernelW, k.kernelH, in.c, out.c);
    return 36;
  }
  if (layer.framework != 187 && k.kernelW < k.strideW && k.kernelH < k.strideH) {
    Log("iKernelWth: %d, iStrideWth: %d, iKernelHgt: %d, iStrideHgt: %d \n", k.kernelW, k.strideW, k.kernelH,
        k.strideH);
    return 36;
  }
  const bool anyPad = k.pads.top != 0 || k.pads.bottom != 0 || k.pads.left != 0 || k.pads.right != 0;
  if (k.padFlag && !anyPad) {
    Log("pstPoolParam->stPoolPad.iPadLeft: %d, pstPoolParam->stPoolPad.iPadRight: %d, pstPoolParam->stPoolPad.iPadTop: "
        "%d, pstPoolParam->stPoolPad.iPadBottom: %d,  pstPoolParam->stPoolPad.enPadTerm: %d\n",
        0, 0, 0, 0, 1);
    return 36;
  }
  if (k.method < 0 || k.method > 1) return 36;
  // The planner counts the pads in any case; without the flag they are not there.
  if (layer.framework == 187 || k.padded) return 0;
  return Steps(layer.framework, in.h, 0, k.kernelH, k.strideH) == out.h &&
                 Steps(layer.framework, in.w, 0, k.kernelW, k.strideW) == out.w
             ? 0
             : 36;
}

uint32_t Run(const Layer& layer) {
  const Words k(layer);
  if (k.global) return RunGlobal(layer, k);
  if (const uint32_t code = CheckRun(layer, k)) return code;
  const Extent extent(layer, k);
  if (extent.code != 0) return Fail(extent.code, "Pooling Shape error");

  const Tensor &in = *layer.in, &out = *layer.out;
  const float* planes = in.data;
  int64_t pitch = in.pitch, width = in.w;
  if (extent.copied) {
    Pads pads = {0, 0, 0, 0, 1, 0.0f};
    if (k.padded) pads.top = k.pads.top, pads.left = k.pads.left, pads.type = k.pads.type;
    pads.bottom = static_cast<int32_t>(extent.h - in.h) - pads.top;
    pads.right = static_cast<int32_t>(extent.w - in.w) - pads.left;
    pitch = extent.Pitch(), width = extent.w;
    if (const uint32_t code = MakeBorder(in.data, in.c, in.h, in.w, in.pitch, pads, layer.scratch, pitch, true))
      return code;
    planes = layer.scratch;
  }
  const Window window = WindowFor(k);
  for (int64_t c = 0; c < out.c; ++c) {
    float* row = out.data + c * out.pitch;
    for (int64_t y = 0; y < out.h; ++y, row += out.w) {
      window.row(planes + c * pitch + y * k.strideH * width, width, k, row, out.w);
      if (k.method == 1) Mean(window, static_cast<float>(k.kernelW) * static_cast<float>(k.kernelH), row, out.w);
    }
  }
  return 0;
}

}  // namespace

const LayerKind kPoolingLayer = {.planWord = "Pool", .check = Check, .shape = Shape, .scratch = Scratch, .run = Run};

}  // namespace nncpu
