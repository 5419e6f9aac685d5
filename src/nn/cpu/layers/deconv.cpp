// Deconvolution: every input value spreads over a window of the output. A matrix product gives what each input adds at
// each tap, then the taps are laid into the output where they belong; the pads cut its edges.
#include "nn/cpu/conv_tiles.h"
#include "nn/cpu/layers/kernel_words.h"

namespace nncpu {
namespace {

struct Words : KernelWords {
  explicit Words(const Layer& layer) : KernelWords(layer), padded(layer.Int(12) == 1) {}
  bool padded;
  int64_t FullH(const Tensor& in) const { return strideH * (in.h - int64_t{1}) + dilationH * (kernelH - 1) + 1; }
  int64_t FullW(const Tensor& in) const { return strideW * (in.w - int64_t{1}) + dilationW * (kernelW - 1) + 1; }
};

// Rows of the matrix are output, tap; framework 170 stores [input][output][tap], 187 [output][input][tap].
uint32_t Load(Layer* layer, WeightLoader* loader) {
  const Words k(*layer);
  const int64_t inputs = layer->in->c / k.groups, outputs = layer->out->c / k.groups, taps = k.Taps();
  int32_t flag = 0, count = 0;
  if (!loader->reader.Integer(&flag)) return kRavelBadWeights;
  if (flag != 0) {
    NoteOddWeights(flag, *loader);
  } else {
    const int64_t expected = Times({Times({taps, layer->in->c}) / k.groups, layer->out->c});
    const uint8_t* block = loader->reader.Integer(&count) && count == expected ? loader->reader.Take(count) : nullptr;
    if (block == nullptr) {
      Log("iKnlBufWth*iKnlBufHgt: %d, iKnlTtl: %d \n", static_cast<int>(expected), count);
      return kRavelBadWeights;
    }
    float* to = loader->Keep(count);
    layer->weights[0] = {to, count};
    const int64_t size = inputs * outputs * taps;
    const bool inputFirst = layer->framework != 187;
    for (int64_t g = 0; to != nullptr && g < k.groups && (g + 1) * size <= count; ++g) {
      PackConvWeights(outputs * taps, inputs, to + g * size, [&](int64_t row, int64_t i) {
        const int64_t o = row / taps, tap = row % taps;
        const int64_t pair = inputFirst ? i * outputs + o : o * inputs + i;
        return nn::WeightReader::FloatAt(block, g * size + pair * taps + tap);
      });
    }
  }
  if (k.hasBias && !loader->Counted(layer->out->c, &layer->weights[1], &count)) {
    Log("iOutChnl: %d, iBiasTtl: %d \n", layer->out->c, count);
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t Shape(const Layer& layer) {
  const Words k(layer);
  const int64_t h = k.FullH(*layer.in), w = k.FullW(*layer.in);
  const Tensor& out = *layer.out;
  if ((h == out.h && w == out.w) || h > out.h || w > out.w) return 0;
  Log("DECONV Feature-Map Size Err!\n");
  return kRavelBadModel;
}

int64_t Scratch(const Layer& layer) {
  const Words k(layer);
  return 16 + Times({layer.out->c / k.groups, k.Taps(), layer.in->pitch});
}

uint32_t CheckRun(const Layer& layer, const Words& k) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (layer.framework != 170 && layer.framework != 187) return Fail(532, "Deconv Net Frame Error \n");
  if (layer.weights[0].data == nullptr) return 531;
  if (in.c % k.groups != 0 || out.c % k.groups != 0) {
    Log("InCh/group: %d, OutCh/group: %d\n", static_cast<int>(in.c % k.groups), static_cast<int>(out.c % k.groups));
    return 532;
  }
  const int64_t h = k.FullH(in), w = k.FullW(in);
  if (out.h != h - k.top - k.bottom || out.w != w - k.left - k.right) return 532;
  // Small square kernels and dilated ones only cut with the flag.
  const bool square = k.kernelH == k.kernelW && k.strideH == k.strideW && k.groups == 1;
  const bool table = square && ((k.kernelH == 2 && k.strideH == 2) || (k.kernelH == 3 && k.strideH <= 2) ||
                                (k.kernelH == 4 && k.strideH <= 4 && k.strideH != 3));
  const bool plain = k.dilationH == 1 && k.dilationW == 1;
  return (table || !plain) && !k.padded && (out.h != h || out.w != w) ? 532 : 0;
}

// Adds one tap's plane to the output, as far as it lies inside.
void AddTap(const Words& k, const Tensor& in, const float* tap, int64_t shiftY, int64_t shiftX, const Tensor& out,
            float* plane) {
  const auto firstInside = [](int64_t shift, int64_t stride) {
    return shift >= 0 ? 0 : (-shift + stride - 1) / stride;
  };
  const int64_t firstX = firstInside(shiftX, k.strideW);
  const int64_t endX = std::min<int64_t>(in.w, out.w > shiftX ? (out.w - shiftX + k.strideW - 1) / k.strideW : 0);
  for (int64_t y = firstInside(shiftY, k.strideH); y < in.h && y * k.strideH + shiftY < out.h; ++y) {
    float* row = plane + (y * k.strideH + shiftY) * out.w + shiftX;
    for (int64_t x = firstX; x < endX; ++x) row[x * k.strideW] += tap[y * in.w + x];
  }
}

uint32_t Run(const Layer& layer) {
  const Words k(layer);
  if (const uint32_t code = CheckRun(layer, k)) return code;
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t inputs = in.c / k.groups, outputs = out.c / k.groups, taps = k.Taps();
  int32_t* offset = reinterpret_cast<int32_t*>(layer.scratch);
  offset[0] = 0;
  float* products = layer.scratch + 16;
  for (int64_t g = 0; g < k.groups; ++g) {
    ConvTiles work = {};
    work.in = in.data + g * inputs * in.pitch;
    work.inPitch = in.pitch;
    work.inputs = static_cast<int32_t>(inputs);
    work.offset = offset;
    work.taps = 1;
    work.weights = layer.weights[0].data + g * inputs * outputs * taps;
    work.outputs = static_cast<int32_t>(outputs * taps);
    work.out = products;
    work.outPitch = in.pitch;
    work.rows = 1;
    work.columns = static_cast<int32_t>(in.Plane());
    work.rowStep = in.Plane();
    RunConvTiles(work);
    for (int64_t o = 0; o < outputs; ++o) {
      float* plane = out.data + (g * outputs + o) * out.pitch;
      std::fill_n(plane, out.Plane(), 0.0f);
      for (int64_t ky = 0; ky < k.kernelH; ++ky)
        for (int64_t kx = 0; kx < k.kernelW; ++kx)
          AddTap(k, in, products + ((o * k.kernelH + ky) * k.kernelW + kx) * in.pitch, ky * k.dilationH - k.top,
                 kx * k.dilationW - k.left, out, plane);
      if (k.hasBias)
        for (int64_t i = 0; i < out.Plane(); ++i) plane[i] += layer.weights[1].data[g * outputs + o];
    }
  }
  return 0;
}

}  // namespace

const LayerKind kDeconvLayer = {.loadError = "Deconv Param Set Err: %x \n",
                                .planWord = "DeConv",
                                .check = CheckKernelWords,
                                .load = Load,
                                .shape = Shape,
                                .scratch = Scratch,
                                .run = Run};

}  // namespace nncpu
