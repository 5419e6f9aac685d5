// Layers that look at one value at a time, or at its neighbours: factors, curves, soft maxima, normalisations.
#include "nn/gpu/device/half.h"
#include "nn/gpu/layers/layers.h"

namespace nngpu {
namespace {

Arguments InOut(const Layer& layer, const Builder& builder) {
  Arguments a;
  a.a = builder.Of(*layer.in), a.out = builder.Of(*layer.out);
  return a;
}

// u * x + v between two limits.
void AddAffine(const Layer& layer, float factor, float low, float high, Builder* builder) {
  Arguments a = InOut(layer, *builder);
  a.u = layer.u.get(), a.v = layer.v.get();
  a.p[0] = layer.in->dims == 1, a.p[1] = layer.u != nullptr, a.p[2] = layer.v != nullptr;
  a.f[0] = factor, a.f[1] = low, a.f[2] = high;
  builder->Launch(kAffine, a, layer.out->Whole());
}

// The addends come first here.
uint32_t LoadBn(Layer* layer, WeightBlocks* blocks) {
  std::vector<float> addends, factors;
  int32_t count = 0;
  const int32_t channels = layer->in->Channels();
  if (!blocks->Counted(channels, &addends, &count)) {
    Log("BN Param Err: %d %d \n", count, channels);
    return kNoMemory;
  }
  if (!blocks->Counted(-1, &factors, &count)) return kBadWeights;
  const uint32_t code = blocks->Vector(addends, &layer->v);
  layer->values[0] = factors;
  return code != 0 ? code : blocks->Vector(factors, &layer->u);
}

uint32_t BuildBn(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t channels = layer.in->Channels(), factors = static_cast<int32_t>(layer.values[0].size());
  if (factors != channels) return Fail(0x1100064, "%d %d %d \n", channels, factors, channels);
  AddAffine(layer, 1.0f, -kNoLimit, kNoLimit, builder);
  return 0;
}

uint32_t LoadScale(Layer* layer, WeightBlocks* blocks) {
  std::vector<float> values;
  const int32_t channels = layer->in->Channels();
  for (Owned* vector : {&layer->u, &layer->v}) {
    int32_t count = 0;
    if (vector == &layer->v && layer->Int(0) != 1) break;
    if (!blocks->Counted(channels, &values, &count)) {
      Log("Scale Param Err: %d %d \n", count, channels);
      return kBadWeights;
    }
    if (const uint32_t code = blocks->Vector(values, vector)) return code;
  }
  return 0;
}

uint32_t BuildScale(const Layer& layer, const Layer*, Builder* builder) {
  AddAffine(layer, 1.0f, -kNoLimit, kNoLimit, builder);
  return 0;
}

uint32_t BuildDropOut(const Layer& layer, const Layer*, Builder* builder) {
  if (!SameShape(layer)) return kNoImage;
  AddAffine(layer, RoundToHalf(layer.Real(0)), -kNoLimit, kNoLimit, builder);
  return 0;
}

// Types: 0 plain, 1 one slope, 2 one slope per channel, 3 limited to 6.
uint32_t LoadRelu(Layer* layer, WeightBlocks* blocks) {
  const int32_t type = layer->Int(0), count = layer->Int(1), channels = layer->in->Channels();
  const bool one = count == 1 && (type == 0 || type == 1 || type == 3), each = type == 2 && count == channels;
  std::vector<float> slopes;
  if ((!one && !each) || !blocks->Floats(count, &slopes)) {
    Log("NET INIT LOADMODEL ERROR! TYPE : %d SlopeLen : %d iInpChnl : %d\n", type, count, channels);
    return kBadWeights;
  }
  if (one) slopes.assign(static_cast<size_t>(channels), type == 1 ? slopes[0] : 0.0f);
  return blocks->Vector(slopes, &layer->v);
}

uint32_t BuildRelu(const Layer& layer, const Layer*, Builder* builder) {
  Arguments a = InOut(layer, *builder);
  a.u = layer.v.get();
  a.p[0] = layer.in->dims == 1;
  a.f[0] = layer.Int(0) == 3 ? 6.0f : kNoLimit;
  builder->Launch(kRelu, a, layer.out->Whole());
  return 0;
}

uint32_t BuildCurve(const Layer& layer, const Layer*, Builder* builder) {
  Arguments a = InOut(layer, *builder);
  a.p[0] = layer.words.kind == nn::kTanH;
  builder->Launch(kCurve, a, layer.out->Whole());
  return 0;
}

uint32_t BuildSoftmax(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t axis = layer.Int(0), dims = layer.in->dims;
  if (dims < 1 || dims > 3 || axis < 256 * dims || axis >= 256 * dims + dims) {
    Log("SoftMax Dim Axis Err: %x %x \n", dims, axis);
    return 0x1100164;
  }
  Arguments a = InOut(layer, *builder);
  a.p[0] = axis - 256 * dims + 3 - dims;
  a.p[1] = layer.in->c, a.p[2] = layer.in->h, a.p[3] = layer.in->w;
  builder->Launch(kSoftmax, a, layer.out->Whole());
  return 0;
}

uint32_t BuildLrn(const Layer& layer, const Layer*, Builder* builder) {
  const int32_t size = layer.Int(0), region = layer.Int(3);
  if (region != 0 && size != 3 && size != 5 && size != 7) return Fail(0, "Para Err\n");  // writes nothing
  if (size < 1 || size > 4096) return kBadModel;
  Arguments a = InOut(layer, *builder);
  a.p[0] = region != 0, a.p[1] = size, a.p[2] = layer.in->c, a.p[3] = layer.in->h, a.p[4] = layer.in->w;
  a.f[0] = layer.Real(1), a.f[1] = layer.Real(2);
  builder->Launch(kResponse, a, layer.out->Whole());
  return 0;
}

// Instance normalisation: (x - mean) / sqrt(variance + eps) of each channel, times a factor, plus an addend.
uint32_t LoadInstanceNorm(Layer* layer, WeightBlocks* blocks) {
  const int32_t channels = layer->in->c;
  if (!blocks->Floats(1, &layer->values[0])) return kBadWeights;  // eps
  for (Owned* vector : {&layer->v, &layer->u}) {
    std::vector<float> values;
    int32_t count = 0;
    if (!blocks->Counted(-1, &values, &count) || (count != 0 && count != channels)) {
      Log("BN Param Err: %d %d \n", count, channels);
      return kNoMemory;
    }
    if (count == 0) values.assign(static_cast<size_t>(channels), vector == &layer->v ? 0.0f : 1.0f);
    if (const uint32_t code = blocks->Vector(values, vector)) return code;
  }
  return 0;
}

// One value per row: means and distances.
int InstanceNormSpares(const Layer& layer, Extent* extents) {
  extents[0] = {layer.in->h, 1, layer.in->c};
  extents[1] = extents[0];
  return 2;
}

uint32_t BuildInstanceNorm(const Layer& layer, const Layer*, Builder* builder) {
  const Tensor& in = *layer.in;
  const auto rows = [&](int what, Object* middle, Object* out) {
    Arguments a;
    a.a = builder->Of(in), a.b = middle, a.out = out;
    a.p[0] = what, a.p[1] = in.h, a.p[2] = in.w;
    builder->Launch(kRows, a, in.h, 1, in.c);
  };
  const auto whole = [&](Object* first, Object* second, Object* out) {
    Arguments a;
    a.a = first, a.b = second, a.out = out;
    a.p[0] = 1, a.p[1] = 2, a.p[2] = in.h, a.p[4] = second != nullptr ? 2 : 1;
    builder->Launch(kWhole, a, a.p[4], 1, in.c);
  };
  Object *means = builder->Spare(0), *distances = builder->Spare(1), *both = builder->Of(*layer.out);
  rows(1, nullptr, means);
  whole(means, nullptr, both);  // the output's image is free until the end
  rows(2, both, distances);
  whole(means, distances, both);
  // Its values are copied out of the way before the output is written.
  Arguments copy;
  copy.a = both, copy.out = means, copy.p[3] = 1;
  builder->Launch(kWindow, copy, 2, 1, in.c);
  Arguments a = InOut(layer, *builder);
  a.b = means, a.u = layer.u.get(), a.v = layer.v.get();
  a.f[0] = layer.values[0][0];
  builder->Launch(kNormal, a, in.Whole());
  return 0;
}

}  // namespace

const LayerKind kBnLayer = {.loadError = "rvBN",
                            .planError = "rvSetBNOutImg_cl",
                            .frontError = "rvBatchNormInter_cl",
                            .load = LoadBn,
                            .shape = SameShape,
                            .build = BuildBn};
const LayerKind kScaleLayer = {.loadError = "rvScale",
                               .planError = "rvSetScaleOutImg_cl",
                               .frontError = "rvScaleInter_cl",
                               .load = LoadScale,
                               .shape = SameShape,
                               .build = BuildScale};
const LayerKind kDropOutLayer = {.frontError = "rvDropOutInter_cl", .build = BuildDropOut};
const LayerKind kReluLayer = {.loadError = "rvRelu",
                              .planError = "rvSetReluOutImg_cl",
                              .frontError = "rvReluLayerInter_cl",
                              .load = LoadRelu,
                              .shape = SameShape,
                              .build = BuildRelu};
const LayerKind kSigmoidLayer = {
    .planError = "rvSetSigmoidOutImg_cl", .frontError = "rvSigmoidInter_cl", .shape = SameShape, .build = BuildCurve};
const LayerKind kTanHLayer = {
    .planError = "rvSetTanHOutImg_cl", .frontError = "rvTanHInter_cl", .shape = SameShape, .build = BuildCurve};
const LayerKind kSoftmaxLayer = {
    .planError = "rvSetSoftOutImg_cl", .frontError = "rvSoftmaxInter_cl", .shape = SameShape, .build = BuildSoftmax};
const LayerKind kLrnLayer = {
    .planError = "rvSetLRNOutImg_cl", .frontError = "rvLrnInter_cl", .shape = SameShape, .build = BuildLrn};
const LayerKind kInstanceNormLayer = {.loadError = "rvInstanceNorm",
                                      .planError = "RV_INSTANCENORM_LAYER",
                                      .frontError = "rvInstanceNormInter_cl",
                                      .load = LoadInstanceNorm,
                                      .shape = SameShape,
                                      .spares = InstanceNormSpares,
                                      .build = BuildInstanceNorm};

}  // namespace nngpu
