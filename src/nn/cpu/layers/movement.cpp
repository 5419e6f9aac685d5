// Layers that only move values: Concat, Slice, Flatten, Reshape, Permute and ShuffleChannel.
#include <cstring>

#include "nn/cpu/layers/layers.h"

namespace nncpu {
namespace {

void Copy(const float* from, int64_t count, float* to) {
  std::memcpy(to, from, sizeof(float) * static_cast<size_t>(count));
}

// An axis word says how many dimensions the tensors have and which of them is joined or cut. As block moves: `outer`
// times, each tensor gives its next `inner` values.
struct Cut {
  int64_t outer = 0, inner = 0;
  bool planes = false;  // whole planes with their gaps
};

bool CutOf(const Tensor& tensor, int32_t axis, Cut* cut) {
  switch (axis) {
    case 256:
      *cut = {1, tensor.w, false};
      return tensor.dims == 1;
    case 512:
      *cut = {1, tensor.Plane(), false};
      return tensor.dims == 2;
    case 513:
      *cut = {tensor.h, tensor.w, false};
      return tensor.dims == 2;
    case 768:
      *cut = {1, tensor.Size(), true};
      return tensor.dims == 3;
    case 769:
      *cut = {1, tensor.Plane(), false};
      return tensor.dims == 3;
    case 770:
      *cut = {tensor.h, tensor.w, false};
      return tensor.dims == 3;
    default:
      return false;
  }
}

// Whether the parts, joined along the axis, are the whole.
bool PartsFit(const Tensor* parts, int32_t count, const Tensor& whole, int32_t axis) {
  const int which = axis % 256 + 3 - axis / 256;  // 0 planes, 1 rows, 2 columns
  int64_t sum = 0;
  for (int32_t i = 0; i < count; ++i) {
    const int32_t part[] = {parts[i].c, parts[i].h, parts[i].w}, all[] = {whole.c, whole.h, whole.w};
    for (int j = 0; j < 3; ++j)
      if (j != which && part[j] != all[j]) return false;
    if (parts[i].dims != whole.dims) return false;
    sum += part[which];
  }
  return sum == (which == 0 ? whole.c : which == 1 ? whole.h : whole.w);
}

template <bool kJoin>
void MoveParts(const Tensor* parts, int32_t count, const Tensor& whole, int32_t axis) {
  Cut cut;
  CutOf(whole, axis, &cut);
  const int64_t planes = cut.planes ? 1 : whole.c;
  for (int64_t c = 0; c < planes; ++c) {
    float* place = whole.data + c * whole.pitch;
    for (int64_t i = 0; i < cut.outer; ++i) {
      for (int32_t j = 0; j < count; ++j) {
        Cut piece;
        CutOf(parts[j], axis, &piece);
        float* part = parts[j].data + c * parts[j].pitch + i * piece.inner;
        if (kJoin)
          Copy(part, piece.inner, place);
        else
          Copy(place, piece.inner, part);
        place += piece.inner;
      }
    }
  }
}

uint32_t Concat(const Layer& layer) {
  const Tensor& first = layer.in[0];
  const int32_t axis = layer.Int(0);
  Cut cut;
  if (!CutOf(first, axis, &cut)) return Fail(644, "iAxis: %d\n", axis);
  if (!PartsFit(layer.in, layer.inputs, *layer.out, axis)) {
    for (int32_t j = 1; j < layer.inputs; ++j) {
      const Tensor& other = layer.in[j];
      Log("pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
          "pstInpTensor->pstTensData[0].iImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n",
          first.w, j, other.w, first.h, j, other.h);
    }
    return 644;
  }
  MoveParts<true>(layer.in, layer.inputs, *layer.out, axis);
  return 0;
}

uint32_t Slice(const Layer& layer) {
  const int32_t axis = layer.Int(0);
  Cut cut;
  if (!CutOf(*layer.in, axis, &cut) || !PartsFit(layer.out, layer.outputs, *layer.in, axis))
    return Fail(660, "Dims: %d,  Axis: %d\n", layer.in->dims, axis);
  MoveParts<false>(layer.out, layer.outputs, *layer.in, axis);
  return 0;
}

// Values keep their order; only the gaps between planes change.
void Repack(const Tensor& in, const Tensor& out) {
  const int64_t total = in.c * in.Plane(), from = in.Plane(), to = out.Plane();
  for (int64_t i = 0; i < total;) {
    const int64_t count = std::min(from - i % from, to - i % to);
    Copy(in.data + i / from * in.pitch + i % from, count, out.data + i / to * out.pitch + i % to);
    i += count;
  }
}

uint32_t Flatten(const Layer& layer) {
  const int32_t axis = layer.Int(0), end = layer.Int(1);
  const bool known = (axis == 0 && (end == 1 || end == 2)) || (axis == 1 && end == 2);
  const Tensor &in = *layer.in, &out = *layer.out;
  if (!known || in.c * in.Plane() != out.c * out.Plane()) return Fail(804, "iAxis: %d, iEndAxis: %d\n", axis, end);
  Repack(in, out);
  return 0;
}

uint32_t Reshape(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  if (in.c * in.Plane() != out.c * out.Plane()) {
    Log("Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.\n");
    return 852;
  }
  const auto odd = [](const Tensor& t) { return (t.dims == 2 && t.c != 1) || (t.dims == 1 && (t.c != 1 || t.h != 1)); };
  if (odd(in) || odd(out)) return Fail(852, "Error: The dimension and channel of the reshape layer.\n");
  Repack(in, out);
  return 0;
}

// Which input axis each output axis is: 0 planes, 1 rows, 2 columns.
constexpr int8_t kOrders[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};

uint32_t Permute(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int32_t code = layer.Int(0);
  if (code < 0 || code > 5) return Fail(772, "premute op not supported \n");
  const int8_t* order = kOrders[code];
  const int64_t sizes[] = {in.c, in.h, in.w}, steps[] = {in.pitch, in.w, 1};
  if (out.c != sizes[order[0]] || out.h != sizes[order[1]] || out.w != sizes[order[2]])
    return Fail(772, "premute op not supported \n");
  const int64_t step = steps[order[2]];
  for (int64_t c = 0; c < out.c; ++c) {
    for (int64_t y = 0; y < out.h; ++y) {
      const float* from = in.data + c * steps[order[0]] + y * steps[order[1]];
      float* to = out.data + c * out.pitch + y * out.w;
      for (int64_t x = 0; x < out.w; ++x) to[x] = from[x * step];
    }
  }
  return 0;
}

uint32_t ShuffleChannel(const Layer& layer) {
  const Tensor &in = *layer.in, &out = *layer.out;
  const int64_t groups = layer.Int(0);
  if (groups < 1 || in.c % groups != 0 || !in.SameShape(out)) return Fail(100, "group number error  \n");
  const int64_t each = in.c / groups;
  for (int64_t i = 0; i < groups; ++i)
    for (int64_t j = 0; j < each; ++j)
      Copy(in.data + (i * each + j) * in.pitch, in.pitch, out.data + (j * groups + i) * out.pitch);
  return 0;
}

}  // namespace

const LayerKind kConcatLayer = {.planWord = "Conc", .run = Concat};
const LayerKind kSliceLayer = {.planWord = "Slice", .run = Slice};
const LayerKind kFlattenLayer = {.planWord = "Flatten", .run = Flatten};
const LayerKind kReshapeLayer = {.planWord = "Reshape", .run = Reshape};
const LayerKind kPermuteLayer = {.planWord = "Permute", .run = Permute};
const LayerKind kShuffleChannelLayer = {.planWord = "ShuffleChannel", .run = ShuffleChannel};

}  // namespace nncpu
