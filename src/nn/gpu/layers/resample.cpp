// Layers that change how large a map is: pooling and its reverse, resizing, single values of whole planes.
#include <cmath>

#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

// Parameter words by position, height before width: stride, then window, then the sides. Word 10
// switches padding on, yet padded stays false when the four sides are 0, and type is forced to 0
// for the mean.
struct Pool {
  explicit Pool(const Layer& layer)
      : strideH(layer.Int(0)),
        strideW(layer.Int(1)),
        windowH(layer.Int(2)),
        windowW(layer.Int(3)),
        global(layer.Int(4) == 1),
        top(layer.Int(5)),
        bottom(layer.Int(6)),
        left(layer.Int(7)),
        right(layer.Int(8)),
        mode(layer.Int(11)),
        type(mode == 1 ? 0 : layer.Int(9)),
        padded(layer.Int(10) == 1 && (top != 0 || bottom != 0 || left != 0 || right != 0)) {}
  int32_t strideH, strideW, windowH, windowW;
  bool global;
  int32_t top, bottom, left, right;
  int32_t mode, type;  // mode: 0 the largest, 1 the mean
  bool padded;

  bool Is(int h, int w, int stride) const {
    return windowH == h && windowW == w && strideH == stride && strideW == stride;
  }
  bool Sound() const {
    const auto [least, most] = std::minmax({strideH, strideW, windowH, windowW});
    const auto [least_pad, most_pad] = std::minmax({top, bottom, left, right});
    return least >= 1 && most < 4096 && least_pad >= 0 && most_pad < 4096;
  }
  static int32_t Steps(int32_t size, int32_t window, int32_t stride) {
    return static_cast<int32_t>(std::ceil(static_cast<float>(size - window) / static_cast<float>(stride))) + 1;
  }
};

// Up to where the windows reach.
Extent Reach(const Layer& layer, const Pool& k) {
  const Tensor& out = *layer.out;
  // The last window starts at stride * (outputs - 1). For 112 outputs, window 3 and stride 2 the
  // reach is 3 + 2 * 111 = 225, one past an input of 224.
  return {k.windowW + k.strideW * (out.w - 1), k.windowH + k.strideH * (out.h - 1), layer.in->c};
}
bool Beyond(const Layer& layer, Extent reach) { return reach.columns > layer.in->w || reach.rows > layer.in->h; }

bool PoolShape(const Layer& layer) {
  const Pool k(layer);
  if (k.global) return true;
  if (!k.Sound()) return false;
  const int32_t h = layer.in->h + (k.padded ? k.top + k.bottom : 0),
                w = layer.in->w + (k.padded ? k.left + k.right : 0);
  return layer.out->h == Pool::Steps(h, k.windowH, k.strideH) && layer.out->w == Pool::Steps(w, k.windowW, k.strideW);
}

int PoolSpares(const Layer& layer, Extent* extents) {
  const Pool k(layer);
  extents[0] = k.global ? Extent{layer.in->h, 1, layer.in->c} : Reach(layer, k);
  // BuildPool touches Spare(0) just where this returns 1: for the row results of a global pool, or
  // for a copy with a border. Keep both tests alike, or a pass is left without its image.
  return k.global || Beyond(layer, extents[0]) ? 1 : 0;
}

// A value a row, then a value a channel: of a vector along its columns, else a map of single values.
void Reduce(const Layer& layer, bool mean, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  Arguments rows;
  rows.a = builder->Of(in), rows.out = builder->Spare(0);
  rows.p[0] = mean, rows.p[1] = in.h, rows.p[2] = in.w;
  // The results lie side by side, in.h columns in a single row, so each source row becomes one
  // column of the spare.
  builder->Launch(kRows, rows, in.h, 1, in.c);
  Arguments whole;
  whole.a = builder->Spare(0), whole.out = builder->Of(out);
  // p[3] is 1 when the result is a vector laid along the columns; p[4] is the number of images to
  // fold, 1 here and 2 in BuildIntegral.
  whole.p[0] = mean, whole.p[2] = in.h, whole.p[3] = out.dims == 1, whole.p[4] = 1, whole.p[5] = in.c;
  builder->Launch(kWhole, whole, out.Whole());
}

uint32_t BuildPool(const Layer& layer, const Layer*, Builder* builder) {
  const Pool k(layer);
  const Tensor &in = *layer.in, &out = *layer.out;
  constexpr uint32_t odd = 0x1100024, unknown = 0x1100025;
  if (k.global) {
    if (k.mode < 0 || k.mode > 1 || out.Channels() != in.c) return odd;
    return Reduce(layer, k.mode == 1, builder), 0;
  }
  if (in.c != out.c) return odd;
  const bool both = k.Is(2, 2, 2) || k.Is(3, 3, 1) || k.Is(3, 3, 2);
  // These compute nothing and are no failure.
  if ((both && (k.mode < 0 || k.mode > 1)) || (k.Is(2, 2, 1) && k.mode != 0)) return 0;
  const bool mean = k.Is(4, 4, 1) || k.Is(5, 4, 4) || k.Is(7, 7, 1), largest = k.Is(2, 2, 1) || k.Is(5, 5, 1);
  if (!both && !mean && !largest) {
    Log("%d %d %d %d %d \n", k.windowH, k.windowW, k.strideH, k.strideW, k.mode);
    return unknown;
  }
  // A 2 by 2 window with stride 1 never gets here in another mode than 0, since the early return
  // took it; a 5 by 5 one with stride 1 and mode 1 does, and is refused.
  if ((mean && k.mode != 1) || (largest && k.mode != 0)) return odd;

  Arguments a;
  a.a = builder->Of(in), a.out = builder->Of(out);
  const Extent reach = Reach(layer, k);
  if (Beyond(layer, reach)) {
    // Without padding the windows can still overhang at the bottom and right: offsets of 0 keep
    // the input in the top left corner, and type 1 is used whatever the layer says.
    const Border border = {k.padded ? k.top : 0, k.padded ? k.left : 0, k.padded ? k.type : 1, 0.0f};
    if (const uint32_t code = AddBorder(in, border, a.a, builder->Spare(0), reach, builder)) return code;
    a.a = builder->Spare(0);
  }
  a.p[0] = k.mode, a.p[1] = k.windowH, a.p[2] = k.windowW, a.p[3] = k.strideH, a.p[4] = k.strideW;
  builder->Launch(k.Is(2, 2, 2) ? kPool2x2s2 : k.Is(3, 3, 2) ? kPool3x3s2 : kPoolAny, a, out.Whole());
  return 0;
}

// The mean and the largest value of each channel.
bool IntegralShape(const Layer& layer) {
  // Two values a channel in a flat vector: 64 channels need a width of 128.
  return layer.out->w == 2 * layer.in->c && layer.out->c == 1 && layer.out->h == 1;
}
int IntegralSpares(const Layer& layer, Extent* extents) {
  extents[0] = extents[1] = {layer.in->h, 1, layer.in->c};
  return 2;
}
uint32_t BuildIntegral(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor& in = *layer.in;
  for (int i = 0; i < 2; ++i) {
    Arguments rows;
    rows.a = builder->Of(in), rows.out = builder->Spare(i);
    // 1 - i asks for the mean first and the largest second, so Spare(0) holds means and Spare(1)
    // maxima; a and b below follow that order.
    rows.p[0] = 1 - i, rows.p[1] = in.h, rows.p[2] = in.w;
    builder->Launch(kRows, rows, in.h, 1, in.c);
  }
  Arguments whole;
  whole.a = builder->Spare(0), whole.b = builder->Spare(1), whole.out = builder->Of(*layer.out);
  // p[3] can be fixed at 1, since IntegralShape admits only a vector laid along the columns.
  whole.p[0] = 1, whole.p[2] = in.h, whole.p[3] = 1, whole.p[4] = 2, whole.p[5] = in.c;
  builder->Launch(kWhole, whole, layer.out->Whole());
  return 0;
}

// Each value back to where the largest one stood.
uint32_t BuildUnpooling(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = layer.in[0], &other = layer.in[1], &out = *layer.out;
  for (int i = 0; i < 4; ++i) {
    // The two window sizes and the two strides must each be 2, else nothing is launched.
    if (layer.Int(i) == 2) continue;
    Log("Unpooling kernel:%d %d, stride: %d %d not support!\n", layer.Int(0), layer.Int(1), layer.Int(2), layer.Int(3));
    return 0x1100025;
  }
  // The kind sets no shape function, so the sizes are checked here: a 7 by 7 input needs 14 by 14
  // for both the second input and the output.
  if (!other.SameShape(out) || out.c != in.c || out.h != 2 * in.h || out.w != 2 * in.w) return 0x1100024;
  Arguments a;
  a.a = builder->Of(in), a.b = builder->Of(other), a.out = builder->Of(out);
  builder->Launch(kUnpool, a, out.Whole());
  return 0;
}

uint32_t LoadUpSample(Layer* layer, WeightBlocks* blocks) {
  std::vector<float> factors;
  int32_t count = 0;
  if (!blocks->Counted(std::max(layer->Int(1), 0), &factors, &count)) {
    Log("NET INIT LOADMODEL ERROR: %d,%d\n", count, layer->Int(1));
    return kBadWeights;
  }
  // With no factors u stays unset and loading still succeeds; BuildUpSample turns down a count
  // below 1 before it reads u.
  return factors.empty() ? 0 : blocks->Vector(factors, &layer->u);
}

uint32_t BuildUpSample(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t scale = layer.Int(0);
  if (layer.Int(1) < 1) return Fail(0x1100312, "iVectLenth: %d \n", layer.Int(1));
  // The products are 64 bits wide, so a huge scale cannot wrap round to a matching size.
  if (in.w * scale != out.w || in.h * scale != out.h) {
    Log("output size is not match inpW:%d inpH:%d strideW:%d strideH:%d outW:%d outH:%d  \n", in.w, in.h, layer.Int(0),
        layer.Int(0), out.w, out.h);
    return 0x1100312;
  }
  // A scale of 3 with matching sizes gets past the check above and is refused here with its own
  // code.
  if (scale != 2) {
    Log("Upsample stride param err , maybe RAVEL don't support  stideW = %d strideH = %d \n", layer.Int(0),
        layer.Int(0));
    return 0x1100314;
  }
  Arguments a;
  a.a = builder->Of(in), a.out = builder->Of(out), a.u = layer.u.get();
  a.p[0] = layer.Int(1);
  builder->Launch(kUpSample, a, out.Whole());
  return 0;
}

// Source steps an output, down and across. An output of one row or column has no corner to align.
void SetSteps(const Layer& layer, int32_t aligned, Arguments* a) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const auto step = [=](int32_t from, int32_t to) {
    // From 5 to 9 with corners aligned the step is 4 / 8 = 0.5, unaligned 5 / 9. The test for to
    // == aligned avoids a division by zero: one aligned output gives step 0 and stays on the first
    // source value.
    return to == aligned ? 0.0f : static_cast<float>(from - aligned) / static_cast<float>(to - aligned);
  };
  a->p[0] = in.h, a->p[1] = in.w;
  a->f[0] = step(in.h, out.h), a->f[1] = step(in.w, out.w);
}

uint32_t BuildBilinear(const Layer& layer, const Layer*, Builder* builder) {
  constexpr uint32_t refused = 0x1100264;
  const int32_t aligned = layer.Int(0);
  if (aligned != 0 && aligned != 1) return Fail(refused, "ResizeBilinear align param error %d \n", aligned);
  Arguments a;
  a.a = builder->Of(*layer.in), a.out = builder->Of(*layer.out);
  SetSteps(layer, aligned, &a);
  const float down = a.f[0], across = a.f[1];
  const auto near = [](float value, float target) { return std::abs(value - target) <= 0.001f; };
  const bool four = near(down, 4.0f) && near(across, 4.0f);
  // The slack of 0.001 lets a step of 2 pass despite float rounding. Beyond 2 only 4 in both
  // directions is taken, so 3 is refused, and so is 4 down with 2 across.
  if ((down > 2.001f || across > 2.001f) && !four)
    return Fail(refused, "ResizeBilinear Don't Support %f %f \n", static_cast<double>(across),
                static_cast<double>(down));
  if (four && aligned == 1) {
    Log("ResizeBilinear Don't Support %f %f with align \n", static_cast<double>(across), static_cast<double>(down));
    return refused;
  }
  if (aligned == 0 && (four || (near(down, 2.0f) && near(across, down)))) {
    // A whole unaligned step lands on source values, so there is nothing to mix and every second
    // or fourth value is copied. SetSteps left the input size in p[0] and p[1]; kWindow takes them
    // as the place to start, so they go back to 0.
    a.p[0] = a.p[1] = 0, a.p[3] = four ? 4 : 2;
    builder->Launch(kWindow, a, layer.out->Whole());
  } else {
    builder->Launch(kBilinear, a, layer.out->Whole());
  }
  return 0;
}

uint32_t BuildNearest(const Layer& layer, const Layer*, Builder* builder) {
  // A word other than 0 or 1 counts as unaligned here, while BuildBilinear refuses it.
  const int32_t aligned = layer.Int(0) == 1 ? 1 : 0;
  Arguments a;
  a.a = builder->Of(*layer.in), a.out = builder->Of(*layer.out);
  SetSteps(layer, aligned, &a);
  a.f[2] = aligned == 1 ? 0.5f : 0.0f;
  builder->Launch(kNearest, a, layer.out->Whole());
  return 0;
}

}  // namespace

const LayerKind kPoolingLayer = {.planError = "rvSetPoolOutImg_cl",
                                 .frontError = "rvPoolInter_cl",
                                 .shape = PoolShape,
                                 .spares = PoolSpares,
                                 .build = BuildPool};
const LayerKind kIntegralLayer = {.planError = "rvSetIntegralOutImg_cl",
                                  .frontError = "rvIntegralInter_cl",
                                  .shape = IntegralShape,
                                  .spares = IntegralSpares,
                                  .build = BuildIntegral};
const LayerKind kUnpoolingLayer = {.frontError = "rvUnpoolingInter_cl", .minInputs = 2, .build = BuildUnpooling};
const LayerKind kUpSampleLayer = {.loadError = "rvUpSample",
                                  .planError = "rvSetUpSampleOutImg_cl",
                                  .frontError = "rvUpSampleLayerInter_cl",
                                  .load = LoadUpSample,
                                  .shape = SameChannels,
                                  .build = BuildUpSample};
const LayerKind kResizeBilinearLayer = {.planError = "rvSetResizeOutImg_cl",
                                        .frontError = "rvResizeBilinearLayerInter_cl",
                                        .shape = SameChannels,
                                        .build = BuildBilinear};
const LayerKind kResizeNearestLayer = {.planError = "rvSetResizeNearestOutImg_cl",
                                       .frontError = "rvResizeNearestNeighborInter_cl",
                                       .shape = SameChannels,
                                       .build = BuildNearest};

}  // namespace nngpu
