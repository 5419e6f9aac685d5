// Random layers and random networks, from a seed.
#pragma once

#include "support.h"

// The order in which a function's arguments are drawn is the compiler's, so no call draws more than one.
//
// Draws one layer's parameters that fit the tensor, adds the layer and returns what it writes.
using DrawLayer = nn::TensorRef (*)(Random&, nn::Writer&, nn::TensorRef);

namespace draw {

inline nn::TensorRef Conv(Random& r, nn::Writer& net, nn::TensorRef x) {
  nn::ConvForm f;
  f.kernel = r.Int(1, 7), f.kernelW = r.Maybe(4) ? r.Int(1, 7) : f.kernel;
  f.stride = r.Int(1, 4), f.strideW = r.Maybe(4) ? r.Int(1, 4) : f.stride;
  // Only odd kernels are spread: the writer refuses a kernel of 2 with a dilation of 2.
  if (f.kernel % 2 == 1 && f.kernelW % 2 == 1 && r.Maybe(3)) {
    f.dilation = r.Int(1, 8);
    f.dilationW = r.Maybe(4) ? r.Int(1, 8) : f.dilation;
  }
  // A dilationW of 0 means the same as the height's, so the width below has to be reckoned with
  // that one.
  const int spread = f.dilationW == 0 ? f.dilation : f.dilationW;
  f.top = r.Int(0, 2), f.bottom = r.Int(0, 2), f.left = r.Int(0, 2), f.right = r.Int(0, 2);
  f.padType = r.Maybe(4);
  // As much more padding as the kernel needs to fit.
  f.top += std::max(0, (f.kernel - 1) * f.dilation + 1 - x.h - f.top - f.bottom);
  // A kernel of 7 with dilation 8 spans 6 * 8 + 1 = 49. On a width of 5 with 1 on either side,
  // left grows by 49 - 5 - 2 = 42. Where the kernel fits already, max adds nothing.
  f.left += std::max(0, (f.kernelW - 1) * spread + 1 - x.w - f.left - f.right);
  std::vector<int> groups;
  // Groups must divide the channels evenly: 6 channels allow 1, 2, 3 and 6.
  for (int g = 1; g <= x.c; ++g)
    if (x.c % g == 0) groups.push_back(g);
  // One group per channel gets a chance of its own, since a draw from the divisors would seldom
  // give it.
  f.group = r.Maybe(3) ? x.c : groups[static_cast<size_t>(r.Int(0, static_cast<int>(groups.size()) - 1))];
  // The condition is the whole of what stands before the question mark. Multiplying by the group
  // keeps the outputs divisible by it: 4 groups give from 4 to 36.
  f.out = f.group * (f.group > 1 && r.Maybe() ? 1 : r.Int(1, 9));
  const int taps = f.kernel * f.kernelW;
  // Each output sees only its own group's channels: 6 outputs of 4 channels in 2 groups with 3 x 3
  // taps take 6 * 2 * 9 = 108. Drawn before the call, so that the addends are the only draw in it.
  const nn::Floats weights = r.Reals(int64_t{f.out} * (x.c / f.group) * taps);
  return net.conv(x, f, weights, r.Maybe(4) ? nn::Floats{} : r.Reals(f.out));
}

inline nn::TensorRef Deconv(Random& r, nn::Writer& net, nn::TensorRef x) {
  nn::ConvForm f;
  f.kernel = r.Int(1, 5), f.stride = r.Int(1, 4), f.dilation = r.Maybe(4) ? 2 : 1;
  f.group = r.Maybe(3) ? x.c : 1;
  f.out = f.group * r.Int(1, 5);
  // The shorter side of the output before anything is cut off: side 3, stride 2, kernel 3 give 2 *
  // 2 + 2 + 1 = 7. Here padding takes away, so a side of 1 or 2 gets none, lest nothing remain.
  const int full = f.stride * (std::min(x.h, x.w) - 1) + f.dilation * (f.kernel - 1) + 1;
  f.top = full > 2 ? r.Int(0, 1) : 0, f.right = full > 2 ? r.Int(0, 1) : 0;
  const nn::Floats weights = r.Reals(int64_t{f.out} * (x.c / f.group) * f.kernel * f.kernel);
  return net.deconv(x, f, weights, r.Reals(f.out));
}

inline nn::TensorRef Pool(Random& r, nn::Writer& net, nn::TensorRef x) {
  nn::PoolForm f;
  f.average = r.Maybe();
  f.global = r.Maybe(6);
  if (r.Maybe()) {  // a window with a loop of its own
    static constexpr int common[][2] = {{2, 2}, {3, 2}, {3, 1}, {5, 1}};
    const int* which = common[r.Int(0, 3)];
    f.window = which[0], f.stride = which[1];
  } else {
    f.window = r.Int(1, 5), f.windowW = r.Int(1, 5);
    // A stride never exceeds its window, since the writer refuses steps that skip values, such as
    // window 1 with stride 2.
    f.stride = r.Int(1, f.window), f.strideW = r.Int(1, f.windowW);
  }
  // A left border of 1 makes sure that this branch has some padding whatever the other draws give.
  if (!f.global && r.Maybe(3)) f.top = r.Int(0, 1), f.bottom = r.Int(0, 1), f.left = 1, f.padType = r.Maybe();
  if (!f.global && x.h + f.top + f.bottom < f.window) f.bottom += f.window;
  // The first branch above leaves windowW unset, so the larger of the two stands for the width.
  // Adding a whole window is more than needed but sure to make it fit.
  if (!f.global && x.w + f.left + f.right < std::max(f.window, f.windowW)) f.right += std::max(f.window, f.windowW);
  return net.pool(x, f);
}

inline nn::TensorRef Fc(Random& r, nn::Writer& net, nn::TensorRef x) {
  const int out = r.Int(1, 9);
  // One weight for each pair of output and input value, whatever the input's shape.
  const nn::Floats weights = r.Reals(int64_t{out} * x.c * x.h * x.w);
  return net.fc(x, out, weights, r.Maybe() ? r.Reals(out) : nn::Floats{});
}

// How many weights a layer with one per channel needs. In a vector each value counts as a channel.
// Tables would give x.c, but the layers that call this are tested on vectors and maps only.
inline int Channels(const nn::TensorRef& x) { return x.dims == 1 ? x.w : x.c; }

inline nn::TensorRef Relu(Random& r, nn::Writer& net, nn::TensorRef x) {
  if (r.Maybe(3)) return net.relu6(x);
  // Three forms: no slopes at all, one for the whole tensor, or one per channel.
  return net.relu(x, r.Maybe(3) ? nn::Floats{} : r.Reals(r.Maybe() ? 1 : Channels(x)));
}
inline nn::TensorRef Scale(Random& r, nn::Writer& net, nn::TensorRef x) {
  const nn::Floats factors = r.Reals(Channels(x));
  return net.scale(x, factors, r.Maybe() ? r.Reals(Channels(x)) : nn::Floats{});
}
inline nn::TensorRef Bn(Random& r, nn::Writer& net, nn::TensorRef x) {
  const nn::Floats factors = r.Reals(Channels(x));
  return net.bn(x, factors, r.Reals(Channels(x)));
}
inline nn::TensorRef Sigmoid(Random&, nn::Writer& net, nn::TensorRef x) { return net.sigmoid(x); }
inline nn::TensorRef DropOut(Random& r, nn::Writer& net, nn::TensorRef x) { return net.dropout(x, r.Real()); }
inline nn::TensorRef Softmax(Random& r, nn::Writer& net, nn::TensorRef x) {
  return net.softmax(x, r.Int(0, x.dims - 1));
}
// The four draws stand in braces, where C++ fixes the order from left to right. The layer names x
// as its output too and so works in place.
inline nn::TensorRef Lrn(Random& r, nn::Writer& net, nn::TensorRef x) {
  return net.add(nn::kLrn,
                 {static_cast<float>(r.Int(1, 5)), r.Real(0, 1), r.Real(0, 1), static_cast<float>(r.Int(0, 1))}, {x},
                 {x});
}
inline nn::TensorRef Eltwise(Random& r, nn::Writer& net, nn::TensorRef x) {
  // The same tensor several times over: shapes are sure to agree, and the layer must cope with
  // inputs that share their memory.
  const std::vector<nn::TensorRef> in(static_cast<size_t>(r.Int(2, 4)), x);
  const auto how = static_cast<nn::Combine>(r.Int(0, 2));
  return net.eltwise(in, how,
                     how == nn::Combine::kSum && r.Maybe() ? r.Reals(static_cast<int64_t>(in.size())) : nn::Floats{});
}
inline nn::TensorRef PerChannel(Random& r, nn::Writer& net, nn::TensorRef x) {
  // The counted weights go in before the layer that uses them.
  net.counted(r.Reals(x.c));
  return net.add(nn::kEltwise, {r.Maybe() ? 3.0f : 4.0f}, {x}, {nn::Writer::like(x)});
}
inline nn::TensorRef Concat(Random& r, nn::Writer& net, nn::TensorRef x) {
  const std::vector<nn::TensorRef> in(static_cast<size_t>(r.Int(1, 3)), x);
  return net.concat(in, r.Int(0, x.dims - 1));
}
inline nn::TensorRef Slice(Random& r, nn::Writer& net, nn::TensorRef x) {
  // Axes count from the outermost dimension that the tensor has, so the index is shifted for
  // smaller shapes: axis 0 of a table is size[1], the height, and axis 0 of a vector size[2], the
  // width.
  const int axis = r.Int(0, x.dims - 1), size[] = {x.c, x.h, x.w}, all = size[3 - x.dims + axis];
  if (all == 1) return net.slice(x, {1}, axis)[0];
  // Between 1 and all - 1, so that neither part is empty. Returning the second part tests the
  // offset; nobody reads the first.
  const int first = r.Int(1, all - 1);
  return net.slice(x, {first, all - first}, axis)[1];
}
inline nn::TensorRef Permute(Random& r, nn::Writer& net, nn::TensorRef x) { return net.permute(x, r.Int(0, 5)); }
inline nn::TensorRef Flatten(Random&, nn::Writer& net, nn::TensorRef x) { return net.flatten(x); }
inline nn::TensorRef Reshape(Random& r, nn::Writer& net, nn::TensorRef x) {
  // Each shape holds the same number of values as x, as a reshape must.
  const nn::TensorRef shapes[] = {nn::Writer::map(x.w, x.c, x.h), nn::Writer::table(x.c * x.h, x.w),
                                  nn::Writer::vector(x.c * x.h * x.w)};
  return net.reshape(x, shapes[r.Int(0, 2)]);
}
inline nn::TensorRef Shuffle(Random&, nn::Writer& net, nn::TensorRef x) {
  // The group count has to divide the channels: 2 does for even counts, and x.c itself for odd
  // ones, 1 included.
  return net.shuffle(x, x.c % 2 == 0 ? 2 : x.c);
}
inline nn::TensorRef UpSample(Random& r, nn::Writer& net, nn::TensorRef x) {
  const nn::Floats factors = r.Reals(r.Maybe() ? 1 : x.c);
  return net.upsample(x, factors, r.Int(1, 3));
}
inline nn::TensorRef Resize(Random& r, nn::Writer& net, nn::TensorRef x) {
  const int h = r.Int(2, 20), w = r.Int(2, 20);
  return net.resize(x, h, w, r.Maybe());
}
inline nn::TensorRef Normalize(Random& r, nn::Writer& net, nn::TensorRef x) {
  const bool shared = r.Maybe();
  net.counted(r.Reals(shared ? 1 : x.c));
  // Two switches in one draw: 1 sets the first, 2 the second, 3 both. Starting from 1 rules out
  // having neither.
  const int over = r.Int(1, 3);
  return net.add(nn::kNormalize,
                 {static_cast<float>(over & 1), static_cast<float>(over >> 1), shared ? 1.0f : 0.0f, 0.01f}, {x},
                 {nn::Writer::like(x)});
}

}  // namespace draw

// A network of random layers of the given kinds, with branches, layers in place and up to three outputs anywhere. Both
// dialects get the same one from a seed.
inline nn::Written RandomNet(uint32_t seed, int layers, nn::Dialect dialect, const std::vector<DrawLayer>& kinds) {
  Random r(seed);
  nn::Writer net(dialect);
  const int c = r.Int(1, 4), h = r.Int(5, 24), w = r.Int(5, 24);
  // The tensors that a later layer may read or that may become outputs, oldest first.
  std::vector<nn::TensorRef> open = {net.input("data", c, h, w)};
  // Of the first input's size, so that layers with several inputs have a pair to join from the
  // start.
  if (r.Maybe(4)) open.push_back(net.input("more", open[0].c, open[0].h, open[0].w));
  for (int i = 0; i < layers; ++i) {
    // One of the last three, so 5 open tensors give index 2, 3 or 4. That grows the network deep
    // and still leaves branches.
    const nn::TensorRef x = open[static_cast<size_t>(
        r.Int(std::max(0, static_cast<int>(open.size()) - 3), static_cast<int>(open.size()) - 1))];
    // All open tensors of x's size. x is among them, so joining makes sense only from two upwards.
    std::vector<nn::TensorRef> twins;
    for (const nn::TensorRef& other : open)
      if (other.c == x.c && other.h == x.h && other.w == x.w) twins.push_back(other);
    // From 20000 values on, a tensor is only summed with its twins or pooled to about a quarter,
    // never joined or enlarged, which keeps the run short.
    const bool small = int64_t{x.c} * x.h * x.w < 20000;
    nn::TensorRef y = twins.size() > 1 && r.Maybe(3) ? (small && r.Maybe() ? net.concat(twins, r.Int(0, 2))
                                                                           : net.eltwise(twins, nn::Combine::kSum))
                      : small ? kinds[static_cast<size_t>(r.Int(0, static_cast<int>(kinds.size()) - 1))](r, net, x)
                              : net.pool(x, {.window = 2, .stride = 2});
    // A layer in place returns the tensor it was given; a second entry would let it be picked and
    // put out twice.
    if (y.id != x.id) open.push_back(y);
  }
  // If every layer worked in place, only the input is open, and the count below would be 0
  // outputs. This sum gives it one.
  if (open.size() == 1) open.push_back(net.eltwise({open[0], open[0]}, nn::Combine::kSum));
  // One less than there are open tensors, so the first input is never an output itself: 3 open
  // allow at most 2.
  const int outputs = std::min<int>(r.Int(1, 3), static_cast<int>(open.size()) - 1);
  for (int i = 0; i < outputs; ++i)
    net.output(open[open.size() - 1 - static_cast<size_t>(i)], "out" + std::to_string(i));
  return net.finish();
}
inline nn::Written RandomNet(uint32_t seed, int layers = 12) {
  // Repeats set the odds: a convolution comes up 3 times in 11, a Relu twice. All of these take
  // maps and give maps, so whichever tensor is picked fits whichever layer.
  static const std::vector<DrawLayer> kinds = {draw::Conv,   draw::Conv,    draw::Conv,    draw::Pool,
                                               draw::Relu,   draw::Relu,    draw::Scale,   draw::Bn,
                                               draw::Concat, draw::Eltwise, draw::UpSample};
  return RandomNet(seed, layers, nn::Dialect::kCpu, kinds);
}
