// The largest or the mean value of a window, or of a whole plane.
#include <cmath>

#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

struct Words {
  explicit Words(const Layer& layer)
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
  // Members are set in the order of declaration: type reads mode, and padded reads the four sides,
  // so both must stay declared after them. The mean takes type 0 whatever word 9 holds.
  int32_t mode, type;  // mode: 0 the largest, 1 the mean
  bool padded;

  bool Is(int h, int w, int stride) const {
    return windowH == h && windowW == w && strideH == stride && strideW == stride;
  }
  // Strides of at least 1 keep Steps from dividing by zero; Shape asks this first.
  bool Sound() const {
    const auto [least, most] = std::minmax({strideH, strideW, windowH, windowW});
    const auto [least_pad, most_pad] = std::minmax({top, bottom, left, right});
    return least >= 1 && most < 4096 && least_pad >= 0 && most_pad < 4096;
  }
  static int32_t Steps(int32_t size, int32_t window, int32_t stride) {
    // Rounds up, so a last window that hangs over the edge still gives an output: size 6, window
    // 3, stride 2 is ceil(1.5) + 1 = 3.
    return static_cast<int32_t>(std::ceil(static_cast<float>(size - window) / static_cast<float>(stride))) + 1;
  }
};

// Up to where the windows reach.
Extent Reach(const Layer& layer, const Words& k) {
  const Tensor& out = *layer.out;
  // Counted from the first padded column and row. With 3 outputs, window 3 and stride 2 this is 3
  // + 2 * 2 = 7, one more than a size of 6.
  return {k.windowW + k.strideW * (out.w - 1), k.windowH + k.strideH * (out.h - 1), layer.in->c};
}

bool Beyond(const Layer& layer, Extent reach) { return reach.columns > layer.in->w || reach.rows > layer.in->h; }

bool Shape(const Layer& layer) {
  const Words k(layer);
  if (k.global) return true;
  if (!k.Sound()) return false;
  const int32_t h = layer.in->h + (k.padded ? k.top + k.bottom : 0),
                w = layer.in->w + (k.padded ? k.left + k.right : 0);
  return layer.out->h == Words::Steps(h, k.windowH, k.strideH) && layer.out->w == Words::Steps(w, k.windowW, k.strideW);
}

int Spares(const Layer& layer, Extent* extents) {
  const Words k(layer);
  extents[0] = k.global ? Extent{layer.in->h, 1, layer.in->c} : Reach(layer, k);
  // The one spare is promised on the same tests by which Build uses it, for row results or for a
  // bordered copy, so the two must change together.
  return k.global || Beyond(layer, extents[0]) ? 1 : 0;
}

// A value a row, then a value a channel: of a vector along its columns, else a map of single values.
void Reduce(const Layer& layer, bool mean, Builder* builder) {
  const Tensor &in = *layer.in, &out = *layer.out;
  ReduceRows(in, mean ? kMean : kLargest, nullptr, builder->Spare(0), builder);
  Arguments whole;
  whole.a = builder->Spare(0), whole.out = builder->Of(out);
  whole.p[0] = mean, whole.p[2] = in.h, whole.p[3] = out.dims == 1, whole.p[4] = 1, whole.p[5] = in.c;
  builder->Launch(kWhole, whole, out.Whole());
}

uint32_t Build(const Layer& layer, const Layer*, Builder* builder) {
  const Words k(layer);
  const Tensor &in = *layer.in, &out = *layer.out;
  constexpr uint32_t odd = 0x1100024, unknown = 0x1100025;
  if (k.global) {
    if (k.mode < 0 || k.mode > 1 || out.Channels() != in.c) return odd;
    return Reduce(layer, k.mode == 1, builder), 0;
  }
  if (in.c != out.c) return odd;
  // Windows and strides fall into three groups: both modes, mean only, largest only. Other
  // combinations are logged and refused.
  const bool both = k.Is(2, 2, 2) || k.Is(3, 3, 1) || k.Is(3, 3, 2);
  // These compute nothing and are no failure.
  if ((both && (k.mode < 0 || k.mode > 1)) || (k.Is(2, 2, 1) && k.mode != 0)) return 0;
  const bool mean = k.Is(4, 4, 1) || k.Is(5, 4, 4) || k.Is(7, 7, 1), largest = k.Is(2, 2, 1) || k.Is(5, 5, 1);
  if (!both && !mean && !largest) {
    Log("%d %d %d %d %d \n", k.windowH, k.windowW, k.strideH, k.strideW, k.mode);
    return unknown;
  }
  if ((mean && k.mode != 1) || (largest && k.mode != 0)) return odd;

  Arguments a = builder->InOut();
  const Extent reach = Reach(layer, k);
  // Steps rounds up, so padding on either axis pushes the reach past the input and brings the
  // border in here. Without padding the overhang lies at the bottom and right only, hence offsets
  // 0 and type 1.
  if (Beyond(layer, reach)) {
    const Border border = {k.padded ? k.top : 0, k.padded ? k.left : 0, k.padded ? k.type : 1, 0.0f};
    if (const uint32_t code = AddBorder(in, border, a.a, builder->Spare(0), reach, builder)) return code;
    // Only now may the source change: AddBorder has to be given the input itself.
    a.a = builder->Spare(0);
  }
  a.p[0] = k.mode, a.p[1] = k.windowH, a.p[2] = k.windowW, a.p[3] = k.strideH, a.p[4] = k.strideW;
  // Two shapes have a kernel of their own; the rest share one that needs window and stride from p.
  builder->Launch(k.Is(2, 2, 2) ? kPool2x2s2 : k.Is(3, 3, 2) ? kPool3x3s2 : kPoolAny, a, out.Whole());
  return 0;
}

}  // namespace

const LayerKind kPoolingLayer = {.planError = "rvSetPoolOutImg_cl",
                                 .frontError = "rvPoolInter_cl",
                                 .shape = Shape,
                                 .spares = Spares,
                                 .build = Build};

}  // namespace nngpu
