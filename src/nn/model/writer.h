// Writes networks, for tests and tools. It hands out tensor numbers, works out each output's shape by the engines' own
// rules and refuses what an engine would refuse, with a line that says why.
//
//   Writer net(Dialect::kCpu);
//   auto x = net.input("data", 1, 64, 64);
//   x = net.relu(net.conv(x, {.out = 8, .kernel = 3, .pad = 1}, weights, bias));   // relu: the same tensor
//   net.output(net.fc(x, 58, fcWeights, fcBias), "fc58");
//   Written m = net.finish();                                                     // words and weight bytes
#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "nn/model/axes.h"
#include "nn/model/description.h"

namespace nn {

using Floats = std::vector<float>;

struct Written {
  std::vector<float> words;
  std::vector<uint8_t> weights;
  std::string error;  // empty: all is well
};

struct ConvForm {
  int out = 1;
  int kernel = 1, kernelW = 0;  // 0: as high
  int stride = 1, strideW = 0;
  int dilation = 1, dilationW = 0;
  int pad = 0;                                   // on all sides
  int top = 0, bottom = 0, left = 0, right = 0;  // more of it
  int group = 1;
  int padType = 0;  // 1 repeats the edge; for tests, ours have zeros
};

struct PoolForm {
  int window = 2, windowW = 0;
  int stride = 2, strideW = 0;
  int top = 0, bottom = 0, left = 0, right = 0;
  bool average = false, global = false;
  int padType = 0;
};

enum class Combine { kProduct, kSum, kMaximum };

class Writer {
 public:
  explicit Writer(Dialect dialect, int framework = 170) : dialect_(dialect), framework_(framework) {}
  Dialect dialect() const { return dialect_; }

  TensorRef input(const std::string& name, int c, int h, int w) {
    const TensorRef x = add(kInpImg, {}, {}, {map(c, h, w)});
    names_[0].push_back({name, x.id});
    return x;
  }
  void output(const TensorRef& x, const std::string& name) { names_[1].push_back({name, x.id}); }

  // In place: the tensor given is the tensor returned.
  TensorRef relu(const TensorRef& x, const Floats& slopes = {}) {
    const bool plain = slopes.empty();
    raw(plain ? Floats{0.0f} : slopes);
    return add(kRelu, {plain ? 0.0f : slopes.size() == 1 ? 1.0f : 2.0f, plain ? 1.0f : count(slopes)}, {x}, {x});
  }
  TensorRef relu6(const TensorRef& x) { return raw({0.0f}), add(kRelu, {3, 1}, {x}, {x}); }
  TensorRef scale(const TensorRef& x, const Floats& factors, const Floats& addends = {}) {
    counted(factors);
    if (!addends.empty()) counted(addends);
    return add(kScale, {addends.empty() ? 0.0f : 1.0f}, {x}, {x});
  }
  TensorRef bn(const TensorRef& x, const Floats& factors, const Floats& addends) {
    const bool cpu = dialect_ == Dialect::kCpu;
    counted(cpu ? factors : addends);
    counted(cpu ? addends : factors);
    return add(kBN, {}, {x}, {x});
  }
  TensorRef sigmoid(const TensorRef& x) { return add(kSigmoid, {}, {x}, {x}); }
  TensorRef dropout(const TensorRef& x, float factor) { return add(kDropOut, {factor}, {x}, {x}); }
  // `axis` as concat counts it; -1: channels of a map, columns of a table.
  TensorRef softmax(const TensorRef& x, int axis = -1) {
    if (axis < 0) axis = x.dims == 2 ? 1 : 0;
    if (x.dims == 3 && axis > 0 && dialect_ == Dialect::kCpu) axis = 3 - axis;
    return add(kSoftmax, {256.0f * x.dims + axis}, {x}, {x});
  }

  // All others write a new tensor.
  TensorRef conv(const TensorRef& x, const ConvForm& f, const Floats& weights, const Floats& bias = {}) {
    const int kw = same(f.kernelW, f.kernel), sw = same(f.strideW, f.stride), dw = same(f.dilationW, f.dilation);
    const int top = f.pad + f.top, bottom = f.pad + f.bottom, left = f.pad + f.left, right = f.pad + f.right;
    if ((f.kernel % 2 == 0 && f.dilation > 1) || (kw % 2 == 0 && dw > 1)) refuse("pads: an even kernel with dilation");
    expect(weights, int64_t{f.out} * (x.c / f.group) * f.kernel * kw);
    integer(0), counted(weights);
    if (!bias.empty()) expect(bias, f.out), counted(bias);
    const int h = (x.h + top + bottom - (f.kernel - 1) * f.dilation - 1) / f.stride + 1;
    const int w = (x.w + left + right - (kw - 1) * dw - 1) / sw + 1;
    const bool padded = top != 0 || bottom != 0 || left != 0 || right != 0;
    return add(kConv,
               numbers({f.kernel, kw, f.stride, sw, f.dilation, dw, !bias.empty(), f.group, top, bottom, left, right,
                        f.padType, padded, 0, 0}),
               {x}, {map(f.out, h, w)});
  }
  // Weights [input][output of the group][row][column] for framework 170; the pads cut the result.
  TensorRef deconv(const TensorRef& x, const ConvForm& f, const Floats& weights, const Floats& bias = {}) {
    const int kw = same(f.kernelW, f.kernel), sw = same(f.strideW, f.stride), dw = same(f.dilationW, f.dilation);
    const int top = f.pad + f.top, bottom = f.pad + f.bottom, left = f.pad + f.left, right = f.pad + f.right;
    expect(weights, int64_t{f.out} * (x.c / f.group) * f.kernel * kw);
    integer(0), counted(weights);
    if (!bias.empty()) expect(bias, f.out), counted(bias);
    const int h = f.stride * (x.h - 1) + f.dilation * (f.kernel - 1) + 1 - top - bottom;
    const int w = sw * (x.w - 1) + dw * (kw - 1) + 1 - left - right;
    const bool cut = top != 0 || bottom != 0 || left != 0 || right != 0;
    return add(
        kDeconv,
        numbers({f.kernel, kw, f.stride, sw, f.dilation, dw, !bias.empty(), f.group, top, bottom, left, right, cut}),
        {x}, {map(f.out, h, w)});
  }
  TensorRef fc(const TensorRef& x, int out, const Floats& weights, const Floats& bias = {}) {
    expect(weights, int64_t{out} * x.c * x.h * x.w);
    integer(0), counted(weights);
    if (!bias.empty()) expect(bias, out), counted(bias);
    return add(kFC, {bias.empty() ? 0.0f : 1.0f}, {x}, {vector(out)});
  }
  TensorRef pool(const TensorRef& x, const PoolForm& f) {
    const int ww = same(f.windowW, f.window), sw = same(f.strideW, f.stride);
    if (!f.global && (f.window < f.stride || ww < sw)) refuse("pads: a pooling window smaller than its stride");
    const auto steps = [](int size, int window, int stride) { return (size - window + stride - 1) / stride + 1; };
    const int h = f.global ? 1 : steps(x.h + f.top + f.bottom, f.window, f.stride);
    const int w = f.global ? 1 : steps(x.w + f.left + f.right, ww, sw);
    const bool padded = f.top != 0 || f.bottom != 0 || f.left != 0 || f.right != 0, cpu = dialect_ == Dialect::kCpu;
    return add(kPooling,
               numbers({cpu ? sw : f.stride, cpu ? f.stride : sw, cpu ? ww : f.window, cpu ? f.window : ww, f.global,
                        f.top, f.bottom, f.left, f.right, f.padType, padded, f.average}),
               {x}, {map(x.c, h, w)});
  }
  TensorRef eltwise(const std::vector<TensorRef>& in, Combine how, const Floats& factors = {}) {
    static constexpr int codes[2][3] = {{0, 1, 2}, {2, 0, 4}};
    if (how == Combine::kSum || dialect_ == Dialect::kGpu) counted(factors);
    return add(kEltwise, numbers({codes[dialect_ == Dialect::kGpu][static_cast<int>(how)]}), in, {like(in[0])});
  }
  // One input copies it: for a tensor that is needed both before and after an in-place layer.
  TensorRef concat(const std::vector<TensorRef>& in, int axis = -1) {
    TensorRef out = like(in[0]);
    if (axis < 0) axis = out.dims == 2 ? 1 : 0;
    int32_t* sizes[] = {&out.c, &out.h, &out.w};
    int32_t& joined = *sizes[3 - out.dims + axis];
    for (size_t i = 1; i < in.size(); ++i) {
      const int32_t more[] = {in[i].c, in[i].h, in[i].w};
      joined += more[3 - out.dims + axis];
    }
    return add(kConcat, {256.0f * out.dims + axis}, in, {out});
  }
  std::vector<TensorRef> slice(const TensorRef& x, const std::vector<int>& sizes, int axis = 0) {
    std::vector<TensorRef> parts;
    for (const int size : sizes) {
      TensorRef part = like(x);
      int32_t* extents[] = {&part.c, &part.h, &part.w};
      *extents[3 - x.dims + axis] = size;
      parts.push_back(part);
    }
    add(kSlice, {256.0f * x.dims + axis}, {x}, parts);
    return layers_.back().outputs;
  }
  TensorRef resize(const TensorRef& x, int h, int w, bool aligned = false) {
    return add(kResizeBilinear, numbers({aligned}), {x}, {map(x.c, h, w)});
  }
  TensorRef upsample(const TensorRef& x, const Floats& factors, int scale = 2) {
    counted(factors);
    return add(kUpSample, {static_cast<float>(scale), count(factors)}, {x}, {map(x.c, x.h * scale, x.w * scale)});
  }
  TensorRef permute(const TensorRef& x, int code) {
    const int8_t* order = kPermutation[code % kPermutations];
    return add(kPermute, numbers({code}), {x},
               {map(SizeAlong(order[0], x), SizeAlong(order[1], x), SizeAlong(order[2], x))});
  }
  TensorRef flatten(const TensorRef& x) {
    return add(kFlatten, numbers({0, x.dims == 3 ? 2 : 1}), {x}, {vector(x.c * x.h * x.w)});
  }
  TensorRef reshape(const TensorRef& x, const TensorRef& shape) { return add(kReshape, {}, {x}, {shape}); }
  TensorRef shuffle(const TensorRef& x, int groups) { return add(kShuffleChannel, numbers({groups}), {x}, {like(x)}); }
  TensorRef priors(const TensorRef& x, const TensorRef& picture, const Floats& sizes, const Floats& largest = {},
                   const Floats& ratios = {}, bool flip = false, bool clip = false) {
    counted(sizes), counted(largest), counted(ratios);
    const int boxes = static_cast<int>(sizes.size() + largest.size() + ratios.size() * sizes.size() * (flip ? 2 : 1));
    return add(kPriorBox,
               {count(sizes), count(largest), count(ratios), flip ? 1.0f : 0.0f, clip ? 1.0f : 0.0f, 0.1f, 0.1f, 0.2f,
                0.2f, -123, -123, -123, -123, 0.5f},
               {x, picture}, {table(2, x.h * x.w * boxes * 4)});
  }
  TensorRef detections(const TensorRef& offsets, const TensorRef& scores, const TensorRef& boxes, int classes,
                       float overlap = 0.45f, int perClass = 400, int keep = 200, float confidence = 0.3f) {
    const float k = static_cast<float>(perClass), all = static_cast<float>(keep), n = static_cast<float>(classes);
    const bool cpu = dialect_ == Dialect::kCpu;
    return add(kDetectionOutput,
               cpu ? Floats{n, 0, overlap, k, all, confidence} : Floats{n, overlap, k, all, confidence, 0},
               {offsets, scores, boxes}, {table(keep, 6)});
  }

  // Any layer. Its weights are given before it, with the calls below. Outputs without a number get one.
  TensorRef add(Kind kind, const Floats& words, const std::vector<TensorRef>& in, std::vector<TensorRef> out) {
    for (TensorRef& x : out)
      if (x.id == 0) x.id = next_++;
    layers_.push_back({kind, words, in, out, std::move(block_)});
    block_.clear();
    return out.empty() ? TensorRef{} : out[0];
  }
  void integer(int32_t value) { append(&value, 4); }
  void raw(const Floats& values) { append(values.data(), 4 * values.size()); }
  void counted(const Floats& values) { integer(static_cast<int32_t>(values.size())), raw(values); }

  static TensorRef map(int c, int h, int w) { return {0, 0, 3, c, h, w}; }
  static TensorRef table(int rows, int columns) { return {0, 0, 2, 1, rows, columns}; }
  static TensorRef vector(int length) { return {0, 0, 1, 1, 1, length}; }
  static TensorRef like(TensorRef x) { return x.id = 0, x; }

  Written finish() {
    Written made;
    const bool cpu = dialect_ == Dialect::kCpu;
    made.words = numbers({framework_, 1, 5, 108, 0, 3, static_cast<int>(layers_.size())});
    std::vector<const TensorRef*> written(kTensorIds + 1);
    for (size_t i = 0; i < layers_.size(); ++i) check(i, &written);
    std::vector<size_t> tokens;
    for (size_t i = 0; i < layers_.size(); ++i) {
      const Line& layer = layers_[i];
      const LayerForm& form = nn::FormOf(dialect_, layer.kind);
      tokens.push_back(made.words.size());
      made.words.push_back(static_cast<float>(kToken + layer.kind));
      const auto lead = layer.words.begin() + std::min<size_t>(form.lead, layer.words.size());
      made.words.insert(made.words.end(), layer.words.begin(), lead);
      side(layer.in, form.inputs, 0x88, i, &made.words);
      side(layer.outputs, form.outputs, 0x77, i, &made.words);
      made.words.insert(made.words.end(), lead, layer.words.end());
      made.weights.insert(made.weights.end(), layer.block.begin(), layer.block.end());
    }
    const size_t names = made.words.size();
    made.words.push_back(static_cast<float>(kNamesMarker));
    for (int output = 0; output < 2; ++output) {
      if (names_[output].empty() || names_[output].size() > kMaxNames) refuse("limits: one to 6 inputs and outputs");
      made.words.push_back(static_cast<float>(names_[output].size()));
      for (const Name& name : names_[output]) {
        const size_t longest = cpu ? 19 : 31, pairs = cpu ? 10 : 16;
        if (name.text.size() > longest || name.text.find(' ') != std::string::npos || name.text.empty())
          refuse("names: '" + name.text + "'");
        made.words.push_back(static_cast<float>((output ? kOutputRole : kInputRole) << 20 | 0x77 << 12 | name.id));
        std::string text = name.text;
        text.resize(2 * pairs);
        for (size_t j = 0; j < 2 * pairs; j += 2)
          made.words.push_back(
              static_cast<float>(static_cast<uint8_t>(text[j]) + 256 * static_cast<uint8_t>(text[j + 1])));
      }
    }
    // Readers that look for tokens by their value alone must find no others.
    for (size_t i = 7; i < made.words.size(); ++i) {
      const int32_t value = SaturatingTruncate<int32_t>(made.words[i]);
      const bool token = (value >> 8 & 0xFF) == 0x55, marker = value == kNamesMarker;
      if ((token && !std::binary_search(tokens.begin(), tokens.end(), i)) || (marker && i != names))
        refuse("words: " + std::to_string(value) + " reads as a token");
    }
    made.error = error_;
    return made;
  }

 private:
  struct Line {
    Kind kind;
    Floats words;
    std::vector<TensorRef> in, outputs;
    std::vector<uint8_t> block;
  };
  struct Name {
    std::string text;
    int32_t id;
  };

  static int same(int other, int first) { return other == 0 ? first : other; }
  static float count(const Floats& values) { return static_cast<float>(values.size()); }
  static Floats numbers(const std::vector<int>& values) { return Floats(values.begin(), values.end()); }
  void refuse(const std::string& line) {
    if (error_.empty()) error_ = line;
  }
  void expect(const Floats& values, int64_t size) {
    if (static_cast<int64_t>(values.size()) != size)
      refuse("weights: " + std::to_string(values.size()) + " in place of " + std::to_string(size));
  }
  void append(const void* data, size_t bytes) {
    const uint8_t* from = static_cast<const uint8_t*>(data);
    block_.insert(block_.end(), from, from + bytes);
  }

  void check(size_t i, std::vector<const TensorRef*>* written) {
    const Line& layer = layers_[i];
    const std::string name = nn::FormOf(dialect_, layer.kind).name != nullptr ? nn::FormOf(dialect_, layer.kind).name
                                                                              : "a kind of the other dialect";
    if (name[0] == 'a') refuse("header: " + name);
    if (i == 0 && layer.kind != kInpImg) refuse("shapes: the first layer takes no picture");
    for (const TensorRef& x : layer.in) {
      const TensorRef* was = x.id > 0 && x.id < kTensorIds ? (*written)[x.id] : nullptr;
      if (was == nullptr || was->dims != x.dims || was->c != x.c || was->h != x.h || was->w != x.w)
        refuse("shapes: " + name + " reads tensor " + std::to_string(x.id) + " otherwise than it was written");
    }
    const bool affine = layer.kind == kBN || layer.kind == kRelu || layer.kind == kSigmoid;
    const bool inPlace =
        affine || layer.kind == kScale || layer.kind == kSoftmax || layer.kind == kDropOut || layer.kind == kLrn;
    for (const TensorRef& x : layer.outputs) {
      if (x.id >= kTensorIds) return refuse("limits: more than 4095 tensors");
      if (std::min({x.c, x.h, x.w}) < 1) refuse("shapes: " + name + " writes nothing");
      const bool again = !layer.in.empty() && layer.in[0].id == x.id;
      const bool free = dialect_ == Dialect::kGpu || (affine && framework_ == 187);
      if (inPlace && !again && !free) refuse("header: " + name + " must write the tensor it reads");
      if (!inPlace && (*written)[x.id] != nullptr) refuse("header: " + name + " writes a tensor again");
      (*written)[x.id] = &x;
    }
  }

  // Role 7 stands on the last layer that writes a named tensor.
  int role(const TensorRef& x, size_t layer) const {
    if (layers_[layer].kind == kInpImg) return kInputRole;
    const auto named = [&](const Name& name) { return name.id == x.id; };
    if (std::none_of(names_[1].begin(), names_[1].end(), named)) return 0;
    for (size_t i = layer + 1; i < layers_.size(); ++i)
      for (const TensorRef& later : layers_[i].outputs)
        if (later.id == x.id) return 0;
    return kOutputRole;
  }
  void side(const std::vector<TensorRef>& tensors, int declared, int mark, size_t layer, Floats* words) const {
    if (declared < 0) words->push_back(static_cast<float>(tensors.size()));
    for (const TensorRef& x : tensors) {
      const int ref = (mark == 0x77 ? role(x, layer) : 0) << 20 | mark << 12 | x.id;
      for (const int word : {ref, x.dims, x.c, x.h, x.w}) words->push_back(static_cast<float>(word));
    }
  }

  Dialect dialect_;
  int framework_;
  int next_ = 1;
  std::vector<Line> layers_;
  std::vector<uint8_t> block_;
  std::vector<Name> names_[2];  // inputs, outputs
  std::string error_;
};

}  // namespace nn
