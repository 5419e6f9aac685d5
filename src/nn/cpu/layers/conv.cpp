// Convolution, in groups or not, with pads, strides and dilation.
#include <algorithm>

#include "nn/cpu/conv_tiles.h"
#include "nn/cpu/layers/kernel_words.h"
#include "nn/cpu/rows.h"

namespace nncpu {
namespace {

// Adds words 12 to 15 to those of the kernel. Load, Shape, Scratch and Run each build their own
// copy from the layer, so they work from the same values.
struct Words : KernelWords {
  explicit Words(const Layer& layer)
      : KernelWords(layer),
        padType(layer.Int(12)),
        padded(layer.Int(13) == 1),
        padValue(static_cast<float>(layer.Int(14))),
        wholePlane(layer.Int(15) == 1) {}
  int32_t padType;  // 0: padValue, 1: the edge again
  // When false, Layout starts at the input's edge, and CheckRun refuses any pad above 0.
  bool padded;
  float padValue;
  bool wholePlane;  // the kernel covers the plane: one value a channel
};

// Outputs along one axis, rounded toward zero like the sizes in the descriptions.
int64_t Steps(int64_t size, int64_t before, int64_t after, int64_t kernel, int64_t dilation, int64_t stride) {
  // A dilated kernel spans (kernel - 1) * dilation + 1 samples. Size 224 with pads 1 and 1, kernel
  // 3, dilation 1 and stride 2 gives (226 - 3) / 2 + 1 = 112.
  return (size + before + after - ((kernel - 1) * dilation + 1)) / stride + 1;
}

int64_t OutputsOfWholePlane(const Layer& layer) { return layer.out->dims == 1 ? layer.out->w : layer.out->c; }

uint32_t Load(Layer* layer, WeightLoader* loader) {
  const Words k(*layer);
  int32_t flag = 0, count = 0;
  if (!loader->reader.Integer(&flag)) return kRavelBadWeights;
  const int64_t outputs = k.wholePlane ? OutputsOfWholePlane(*layer) : layer->out->c;
  // Weights of one output: each tap for each input of its group.
  const int64_t depth = Times({k.Taps(), layer->in->c / k.groups});
  if (flag != 0) {
    // weights[0] is not set on this path, and Run returns 2 as long as its data is null. The bias
    // is still read below.
    NoteOddWeights(flag, *loader);
  } else {
    // Eight outputs, four inputs, two groups and nine taps need 8 / 2 * 9 * 4 = 144 weights, the
    // same as outputs * depth = 8 * 18.
    const int64_t expected = k.wholePlane ? Times({outputs, Times({k.Taps(), layer->in->c}) / k.groups})
                                          : Times({outputs / k.groups, k.Taps(), layer->in->c});
    const uint8_t* block = loader->reader.Integer(&count) && count == expected ? loader->reader.Take(count) : nullptr;
    if (block == nullptr) {
      Log("iInpC: %d, iOutC : %d, iKnlH: %d, iKnlW: %d, iGroup: %d  \n", layer->in->c, layer->out->c, layer->Int(0),
          layer->Int(1), layer->Int(7));
      return kRavelBadWeights;
    }
    // Keep may give null. The block has been taken from the reader all the same, so the bias is
    // still found behind it.
    float* to = loader->Keep(count);
    layer->weights[0] = {to, count};
    const auto at = [=](int64_t i) { return nn::WeightReader::FloatAt(block, i); };
    // Weights of a whole-plane kernel stay in their stored order, as Product reads them straight
    // through. Groups that do not divide the channels cannot be packed; CheckRun turns them down
    // later.
    if (to != nullptr && (k.wholePlane || layer->in->c % k.groups != 0 || outputs % k.groups != 0)) {
      for (int64_t i = 0; i < count; ++i) to[i] = at(i);
    } else if (to != nullptr) {
      const int64_t perGroup = outputs / k.groups;
      // Each group is packed by itself, with its own narrower last block: six outputs make blocks
      // of 4 and 2. Run relies on group g starting at g * perGroup * depth.
      for (int64_t g = 0; g < k.groups; ++g, to += perGroup * depth)
        PackConvWeights(perGroup, depth, to, [&](int64_t o, int64_t i) { return at((g * perGroup + o) * depth + i); });
    }
  }
  if (k.hasBias && !loader->Counted(outputs, &layer->weights[1], &count)) {
    Log("iOutC: %d iBiasSize: %d \n", layer->out->c, count);
    return kRavelBadWeights;
  }
  return 0;
}

uint32_t Shape(const Layer& layer) {
  const Words k(layer);
  const Tensor &in = *layer.in, &out = *layer.out;
  // A whole-plane kernel with a vector as output passes without a comparison; RunWholePlane tests
  // its sizes itself.
  if ((out.dims == 1 && k.wholePlane) || (out.h == Steps(in.h, k.top, k.bottom, k.kernelH, k.dilationH, k.strideH) &&
                                          out.w == Steps(in.w, k.left, k.right, k.kernelW, k.dilationW, k.strideW)))
    return 0;
  Log("CONV Feature-Map Size Err!\n");
  return kRavelBadModel;
}

// What a single run tests; the planner has compared the sizes.
uint32_t CheckRun(const Layer& layer, const Words& k) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (std::min({k.top, k.bottom, k.left, k.right}) < 0) {
    Log("pad_w_lft: %d, pad_w_rgt: %d, pad_h_top: %x, pad_h_dwn: %x  \n", layer.Int(10), layer.Int(11), layer.Int(8),
        layer.Int(9));
    return 4;
  }
  if (k.groups > std::min(in.c, out.c)) {
    Log("iGroupNum: %d, channel_num: %d,  output_num: %d\n", layer.Int(7), in.c, out.c);
    return 4;
  }
  if (in.c % k.groups != 0 || out.c % k.groups != 0) {
    Log("%d, %d \n", static_cast<int>(in.c % k.groups), static_cast<int>(out.c % k.groups));
    return 4;
  }
  const int64_t height = in.h + k.top + k.bottom, width = in.w + k.left + k.right;
  // The dilated kernel has to fit into the padded input. Kernel 3 with dilation 2 spans 5 samples,
  // so a height of 4 fails with 4 <= 4.
  if (height <= (k.kernelH - 1) * k.dilationH || width <= (k.kernelW - 1) * k.dilationW) {
    Log("size_h_c: %d, size_h_p: %d, size_w_c: %d, size_w_p: %d   \n",
        static_cast<int>((k.kernelH - 1) * k.dilationH + 1), static_cast<int>(height),
        static_cast<int>((k.kernelW - 1) * k.dilationW + 1), static_cast<int>(width));
    return 4;
  }
  // Kernels of even length are accepted only without dilation along that axis.
  const bool evenH = k.kernelH % 2 == 0, evenW = k.kernelW % 2 == 0;
  if ((evenH && k.dilationH >= 2) || (evenW && k.dilationW >= 2)) {
    Log("iDilation_h: %d, iDilation_w: %d, (k_height / 2): %d, (k_width  / 2): %d   \n", layer.Int(4), layer.Int(5),
        evenH ? 0 : 1, evenW ? 0 : 1);
    return 4;
  }
  const bool pads = std::max({k.top, k.bottom, k.left, k.right}) > 0;
  if (pads && !k.padded) return 4;  // then the input is too small for the output
  if (k.padded && k.padType != 0 && k.padType != 1) return 292;
  return 0;
}

// One axis of the input's copy. With a stride s the copy holds s short runs in place of a long one: samples 0, s, 2s
// ..., then 1, s + 1 ..., so that neighbouring outputs always read neighbours. Only runs that a tap reads are there.
struct Axis {
  int64_t size, before;  // of the input
  int64_t kernel, stride, dilation;
  int64_t steps;                 // outputs
  int64_t length = 0, runs = 0;  // of the copy

  Axis(int64_t size, int64_t before, int64_t kernel, int64_t stride, int64_t dilation, int64_t steps)
      : size(size), before(before), kernel(kernel), stride(stride), dilation(dilation), steps(steps) {
    // The last tap lies (kernel - 1) * dilation / stride places behind the output's own place, so
    // the last output still reads inside the run. Kernel 3, stride 2, dilation 1 and 112 steps
    // give a length of 113 and two runs.
    length = steps + (kernel - 1) * dilation / stride;
    // Taps 0, d, 2d ... repeat their remainders by s after at most s steps.
    while (runs < std::min(kernel, stride) && (runs == 0 || runs * dilation % stride != 0)) ++runs;
  }
  int64_t RunOf(int64_t tap) const { return tap % runs; }
  // Output o reads sample o * stride + tap * dilation - before. The whole strides in tap *
  // dilation become places, the remainder picks the run, whose Shift is that same remainder.
  int64_t PlaceOf(int64_t tap) const { return tap * dilation / stride; }
  int64_t Shift(int64_t run) const { return run * dilation % stride; }
  // The input sample at place i of a run; outside of the input below 0 or from size on.
  int64_t Source(int64_t run, int64_t i) const { return i * stride + Shift(run) - before; }
};

struct Layout {
  Axis rows, columns;
  // With stride 1 and no pads the taps read the input itself, and no room for planes is needed.
  bool copied;
  int64_t inputs;  // of a group

  Layout(const Layer& layer, const Words& k)
      : rows(layer.in->h, k.padded ? k.top : 0, k.kernelH, k.strideH, k.dilationH, layer.out->h),
        columns(layer.in->w, k.padded ? k.left : 0, k.kernelW, k.strideW, k.dilationW, layer.out->w),
        copied(k.strideH != 1 || k.strideW != 1 || std::max({k.top, k.bottom, k.left, k.right}) > 0),
        inputs(layer.in->c / k.groups) {}

  int64_t RunSize() const { return rows.length * columns.length; }
  int64_t PlaneSize() const { return RoundUp(Times({RunSize(), rows.runs, columns.runs}), 16); }
  int64_t OffsetSize() const { return RoundUp(rows.kernel * columns.kernel, 16); }

  // Lists the taps row by row, the order in which the weights of an output are stored; both must
  // stay the same.
  void Offsets(int32_t* to) const {
    for (int64_t ky = 0; ky < rows.kernel; ++ky) {
      for (int64_t kx = 0; kx < columns.kernel; ++kx) {
        // Kernel 3 x 3 with stride 2 and dilation 1 has 2 x 2 runs. Tap (1, 2) falls into run 1 *
        // 2 + 0 = 2 at row 0, column 1, so its offset is 2 * RunSize() + 1.
        const int64_t run = rows.RunOf(ky) * columns.runs + columns.RunOf(kx);
        *to++ = static_cast<int32_t>(copied ? run * RunSize() + rows.PlaceOf(ky) * columns.length + columns.PlaceOf(kx)
                                            : ky * rows.dilation * columns.size + kx * columns.dilation);
      }
    }
  }
};

// Places of a run whose sample lies inside the input.
struct Inside {
  int64_t first, end;
  Inside(const Axis& axis, int64_t run) {
    // Samples that the run starts before the input; first and end are rounded up from it. Size 4,
    // before 1, stride 2 and shift 0: lead is 1, first (1 + 1) / 2 = 1 and end (4 + 1 + 1) / 2 =
    // 3, so places 1 and 2 read samples 1 and 3.
    const int64_t lead = axis.before - axis.Shift(run);
    first = std::clamp<int64_t>(lead > 0 ? (lead + axis.stride - 1) / axis.stride : 0, 0, axis.length);
    end = std::clamp<int64_t>((axis.size + lead + axis.stride - 1) / axis.stride, first, axis.length);
  }
};

// The pads of a constant border have been filled before and stay, plane after plane.
void CopyPlane(const Layout& layout, const float* from, float* to) {
  const Axis &rows = layout.rows, &columns = layout.columns;
  for (int64_t ry = 0; ry < rows.runs; ++ry) {
    const Inside y(rows, ry);
    // The runs are written in the order in which Offsets numbers them. A run without samples
    // inside the input is skipped, but still takes up its RunSize().
    for (int64_t rx = 0; rx < columns.runs; ++rx, to += layout.RunSize()) {
      const Inside x(columns, rx);
      if (x.first < x.end && y.first < y.end)
        CopyRows(from + rows.Source(ry, y.first) * columns.size + columns.Source(rx, x.first),
                 rows.stride * columns.size, columns.stride, to + y.first * columns.length + x.first, columns.length,
                 x.end - x.first, y.end - y.first);
    }
  }
}

// With pads that repeat the edge. Ours have none, so it is plain.
void CopyPlaneRepeating(const Layout& layout, const float* from, float* to) {
  // Writes each place of the copy, pads included, so Run need not fill it beforehand.
  const Axis &rows = layout.rows, &columns = layout.columns;
  for (int64_t ry = 0; ry < rows.runs; ++ry)
    for (int64_t rx = 0; rx < columns.runs; ++rx)
      for (int64_t y = 0; y < rows.length; ++y)
        for (int64_t x = 0; x < columns.length; ++x)
          *to++ = from[std::clamp<int64_t>(rows.Source(ry, y), 0, rows.size - 1) * columns.size +
                       std::clamp<int64_t>(columns.Source(rx, x), 0, columns.size - 1)];
}

int64_t Scratch(const Layer& layer) {
  const Words k(layer);
  // In these cases Run leaves before it touches the scratch memory: for RunWholePlane or with an
  // error from CheckRun.
  if (k.wholePlane || std::min({k.top, k.bottom, k.left, k.right}) < 0 || k.groups > layer.in->c) return 0;
  const Layout layout(layer, k);
  // The offsets come first, then the copied planes of a single group, which the groups use in
  // turn.
  return layout.OffsetSize() + (layout.copied ? Times({layout.PlaneSize(), layout.inputs}) : 0);
}

// Four running sums, each over every fourth product.
float Product(const float* a, const float* b, int64_t count, float start) {
  float lane[4] = {};
  const int64_t whole = count / 4 * 4;
  for (int64_t i = 0; i < whole; i += 4)
    for (int j = 0; j < 4; ++j) lane[j] += a[i + j] * b[i + j];
  // The order of these additions is part of the result: lanes, start, then the last products one
  // by one. Ten values put 8 into the lanes and add 2 here.
  float sum = ((lane[0] + lane[1]) + lane[2]) + lane[3] + start;
  for (int64_t i = whole; i < count; ++i) sum += a[i] * b[i];
  return sum;
}

uint32_t RunWholePlane(const Layer& layer, const Words& k) {
  const Tensor &in = *layer.in, &out = *layer.out;
  // The loop below writes in.c outputs and reads a plane of weights for each, so both must be that
  // many at least.
  if (k.kernelH != in.h || k.kernelW != in.w || OutputsOfWholePlane(layer) < in.c ||
      layer.weights[0].count < in.c * k.Taps()) {
    Log("input size or kernel error iKnlSize_h: %d,  iInpImgHgt: %d, iKnlSize_w: %d, iInpImgWth: %d \n", layer.Int(0),
        in.h, layer.Int(1), in.w);
    return 100;
  }
  // Values of a vector are neighbours; in a map each channel has a plane of its own, a pitch
  // apart.
  const int64_t step = out.dims == 1 ? 1 : out.pitch;
  for (int64_t c = 0; c < in.c; ++c)
    out.data[c * step] = Product(in.data + c * in.pitch, layer.weights[0].data + c * in.Plane(), in.Plane(),
                                 k.hasBias ? layer.weights[1].data[c] : 0.0f);
  return 0;
}

uint32_t Run(const Layer& layer) {
  const Words k(layer);
  if (layer.weights[0].data == nullptr) return 2;
  if (k.wholePlane) return RunWholePlane(layer, k);
  if (const uint32_t code = CheckRun(layer, k)) return code;

  const Layout layout(layer, k);
  int32_t* offsets = reinterpret_cast<int32_t*>(layer.scratch);
  layout.Offsets(offsets);
  float* copy = layer.scratch + layout.OffsetSize();
  const bool repeat = k.padType == 1;
  // Once is enough for all groups: CopyPlane writes the same inner places for each group, so the
  // border around them keeps padValue.
  if (layout.copied && !repeat) std::fill_n(copy, layout.PlaneSize() * layout.inputs, k.padValue);

  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t outputs = out.c / k.groups;
  ConvTiles work = {};
  work.inPitch = layout.copied ? layout.PlaneSize() : in.pitch;
  work.inputs = static_cast<int32_t>(layout.inputs);
  work.offset = offsets;
  work.taps = static_cast<int32_t>(k.Taps());
  work.outputs = static_cast<int32_t>(outputs);
  work.outPitch = out.pitch;
  work.rows = out.h;
  work.columns = out.w;
  // Must be the row length that Offsets has used, or taps of lower kernel rows would read the
  // wrong rows.
  work.rowStep = layout.copied ? layout.columns.length : in.w;
  for (int64_t g = 0; g < k.groups; ++g) {
    const float* planes = in.data + g * layout.inputs * in.pitch;
    if (layout.copied)
      for (int64_t c = 0; c < layout.inputs; ++c)
        (repeat ? CopyPlaneRepeating : CopyPlane)(layout, planes + c * in.pitch, copy + c * layout.PlaneSize());
    work.in = layout.copied ? copy : planes;
    // Weights, bias and output advance by whole groups, in step with the packing in Load.
    work.weights = layer.weights[0].data + g * outputs * layout.inputs * k.Taps();
    work.bias = k.hasBias ? layer.weights[1].data + g * outputs : nullptr;
    work.out = out.data + g * outputs * out.pitch;
    // One input and one output, as in depthwise layers, take the single-plane path; their packed
    // weights are simply the taps in order.
    work.inputs == 1 && work.outputs == 1 ? RunConvPlane(work) : RunConvTiles(work);
  }
  return 0;
}

}  // namespace

// The planner's sizes are tested by shape, while run makes its own tests of pads and groups.
// Scratch must reserve what Run lays out, so a change to Layout concerns both.
const LayerKind kConvLayer = {.loadError = "Conv Param Set Err: %x \n",
                              .planWord = "Conv",
                              .place = Place::kNewId,
                              .check = CheckKernelWords,
                              .load = Load,
                              .shape = Shape,
                              .scratch = Scratch,
                              .run = Run};

}  // namespace nncpu
