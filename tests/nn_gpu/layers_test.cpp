// Every layer that both engines have, against the CPU engine's plain kernels; and every layer on both devices.
#include <gtest/gtest.h>

#include "support.h"

namespace {

using nn::TensorRef;
using nn::Writer;

// Draws parameters that this engine takes, and adds the layer. Both dialects get the same network from one seed.
struct Case {
  const char* name;
  DrawLayer draw;
  int rounds = 20;
  double tolerance = 2e-3;  // of the largest value: halves have 11 bits
};

struct Window {
  int h, w, stride, dilation;
  bool regular = true;
};
constexpr Window kWindows[] = {{1, 1, 1, 1}, {1, 1, 2, 1}, {2, 2, 1, 1}, {2, 2, 2, 1}, {4, 4, 1, 1}, {4, 4, 2, 1},
                               {3, 3, 1, 1}, {3, 3, 2, 1}, {5, 5, 1, 1}, {5, 5, 2, 1}, {7, 7, 1, 1}, {7, 7, 2, 1},
                               {3, 3, 1, 2}, {3, 3, 1, 4}, {3, 3, 1, 8}, {1, 3, 1, 1}, {3, 1, 1, 1}, {1, 7, 1, 1},
                               {7, 1, 1, 1}, {1, 5, 1, 1}, {5, 1, 1, 1}};

TensorRef Conv(Random& r, Writer& net, TensorRef x) {
  const Window& window = kWindows[r.Int(0, 20)];
  nn::ConvForm f = {.kernel = window.h, .kernelW = window.w, .stride = window.stride, .dilation = window.dilation};
  f.group = r.Maybe(3) ? x.c : 1;
  f.out = f.group * (f.group > 1 ? 1 : r.Int(1, 9));
  f.top = r.Int(0, 2), f.bottom = r.Int(0, 2), f.left = r.Int(0, 2), f.right = r.Int(0, 2);
  f.padType = r.Maybe(4);
  f.top += std::max(0, (f.kernel - 1) * f.dilation + 1 - x.h - f.top - f.bottom);
  f.left += std::max(0, (f.kernelW - 1) * f.dilation + 1 - x.w - f.left - f.right);
  const nn::Floats weights = r.Reals(int64_t{f.out} * (x.c / f.group) * window.h * window.w);
  return net.conv(x, f, weights, r.Maybe(4) ? nn::Floats{} : r.Reals(f.out));
}
// A ReLU behind it runs along with the convolution.
TensorRef ConvRelu(Random& r, Writer& net, TensorRef x) { return draw::Relu(r, net, Conv(r, net, x)); }

TensorRef Deconv(Random& r, Writer& net, TensorRef x) {
  static constexpr int forms[][2] = {{2, 2}, {3, 1}, {3, 2}, {4, 1}, {4, 2}, {4, 4}, {8, 4}, {8, 8}, {16, 8}, {3, 3}};
  const int* form = forms[r.Int(0, 9)];
  nn::ConvForm f = {.kernel = form[0], .stride = form[1]};
  f.group = r.Maybe(3) && form[0] != 3 ? x.c : 1;
  f.out = f.group > 1 ? f.group : x.c == 2 ? 3 : r.Int(2, 4);
  if (f.group > 1 && f.out != x.c) f.out = x.c;
  if (r.Maybe()) f.top = f.left = f.bottom = f.right = 1;
  if (form[1] * (std::min(x.h, x.w) - 1) + form[0] < 3) f.top = f.left = f.bottom = f.right = 0;
  const nn::Floats weights = r.Reals(int64_t{f.out} * (x.c / f.group) * f.kernel * f.kernel);
  const TensorRef y = net.deconv(x, f, weights, r.Reals(f.out));
  return r.Maybe() ? net.relu(y) : y;
}

TensorRef Pool(Random& r, Writer& net, TensorRef x) {
  struct Form {
    int h, w, stride, mode;  // 0 the largest, 1 the mean, 2 both
  };
  static constexpr Form forms[] = {{2, 2, 1, 0}, {2, 2, 2, 2}, {3, 3, 1, 2}, {3, 3, 2, 2},
                                   {5, 5, 1, 0}, {5, 4, 4, 1}, {4, 4, 1, 1}, {7, 7, 1, 1}};
  const Form& form = forms[r.Int(0, 7)];
  nn::PoolForm f = {.window = form.h, .windowW = form.w, .stride = form.stride};
  f.average = form.mode == 1 || (form.mode == 2 && r.Maybe());
  f.global = r.Maybe(6);
  if (!f.global && x.h < f.window) f.bottom = f.window - x.h;
  if (!f.global && x.w < f.windowW) f.right = f.windowW - x.w;
  return net.pool(x, f);
}

TensorRef Eltwise(Random& r, Writer& net, TensorRef x) {
  if (x.h == 1 || x.w == 1) x = net.upsample(x, {1});
  const std::vector<TensorRef> in(static_cast<size_t>(r.Int(2, 4)), x);
  const auto how = static_cast<nn::Combine>(r.Int(0, 2));
  const TensorRef y = net.eltwise(in, how, how == nn::Combine::kSum && r.Maybe() ? r.Reals(static_cast<int64_t>(in.size())) : nn::Floats{});
  return r.Maybe() ? draw::Relu(r, net, y) : y;
}
TensorRef Concat(Random& r, Writer& net, TensorRef x) {
  const std::vector<TensorRef> in(static_cast<size_t>(r.Int(2, 4)), x);
  return net.concat(in, r.Int(0, 2));
}
TensorRef Slice(Random& r, Writer& net, TensorRef x) {
  const int axis = r.Int(0, 2), size[] = {x.c, x.h, x.w};
  if (size[axis] < 3) return net.relu(x);
  return net.slice(x, {1, size[axis] - 2, 1}, axis)[1];
}
TensorRef Permute(Random&, Writer& net, TensorRef x) { return net.permute(x, 3); }
TensorRef Flatten(Random&, Writer& net, TensorRef x) { return net.flatten(net.upsample(x, {1})); }  // even widths
TensorRef Reshape(Random&, Writer& net, TensorRef x) { return net.reshape(x, Writer::map(x.h, x.w, x.c)); }
TensorRef UpSample(Random& r, Writer& net, TensorRef x) { return net.upsample(x, r.Reals(r.Maybe() ? 1 : x.c)); }
TensorRef Resize(Random& r, Writer& net, TensorRef x) {
  const bool aligned = r.Maybe() && x.h > 2 && x.w > 2;
  const int h = r.Int((x.h + 3) / 2, 2 * x.h + 2), w = r.Int((x.w + 3) / 2, 2 * x.w + 2);
  return net.resize(x, std::max(h, 2), std::max(w, 2), aligned);
}

const Case kCases[] = {
    {"Conv", Conv, 250},
    {"ConvRelu", ConvRelu, 150},
    {"Deconv", Deconv, 80},
    {"Pooling", Pool, 80},
    {"Relu", draw::Relu},
    {"Scale", draw::Scale},
    {"BN", draw::Bn},
    {"Sigmoid", draw::Sigmoid},
    {"DropOut", draw::DropOut},
    {"Softmax", draw::Softmax},
    {"Eltwise", Eltwise, 40},
    {"Concat", Concat},
    {"Slice", Slice},
    {"Permute", Permute},
    {"Flatten", Flatten},
    {"Reshape", Reshape},
    {"ShuffleChannel", draw::Shuffle},
    {"UpSample", UpSample},
    {"ResizeBilinear", Resize, 40},
    {"InnerProduct", draw::Fc},
};

nn::Written Draw(const Case& c, nn::Dialect dialect, int round) {
  static constexpr int sides[] = {1, 2, 3, 4, 5, 7, 8, 9, 16, 17, 33};
  Random r(static_cast<uint32_t>(round));
  const int channels = r.Int(1, 9), h = sides[r.Int(0, 10)], w = sides[r.Int(0, 10)];
  Writer net(dialect);
  net.output(c.draw(r, net, net.input("data", channels, h, w)), "out");
  return net.finish();
}

class GpuLayerTest : public testing::TestWithParam<Case> {};

TEST_P(GpuLayerTest, AgreesWithThePlainForm) {
  const Case& c = GetParam();
  for (int round = 0; round < c.rounds; ++round) {
    const nn::Written ours = Draw(c, nn::Dialect::kGpu, round), theirs = Draw(c, nn::Dialect::kCpu, round);
    ASSERT_EQ(ours.error + theirs.error, "") << round;
    GpuNet live(ours);
    TestNet plain(theirs, kPlainKinds);
    ASSERT_EQ(live.code, 0u) << round;
    ASSERT_EQ(plain.code, 0u) << round;
    GpuRun run(ours);
    TestRun expected(theirs);
    Random r(static_cast<uint32_t>(round));
    expected.Fill(&r);
    run.in[0] = expected.in[0];
    run.record.inputs[0].data = run.in[0].data();
    ASSERT_EQ(live.Run(&run), 0u) << round;
    ASSERT_EQ(plain.Run(&expected), 0u) << round;
    EXPECT_LT(Apart(run.out[0], expected.out[0]), c.tolerance) << round;
  }
}

TEST_P(GpuLayerTest, IsTheSameOnBothDevicesSlow) {
  static const std::shared_ptr<nngpu::Device> kept = OpenClForTests();
  if (kept == nullptr) GTEST_SKIP() << "no OpenCL here";
  const Case& c = GetParam();
  for (int round = 0; round < std::min(c.rounds, 3); ++round) {
    const nn::Written written = Draw(c, nn::Dialect::kGpu, round);
    GpuNet host(written), gpu(written, nngpu::Choice::kOpenCl);
    ASSERT_EQ(host.code | gpu.code, 0u) << round;
    GpuRun here(written), there(written);
    Random r(static_cast<uint32_t>(round));
    for (size_t i = 0; i < here.in[0].size(); ++i) here.in[0][i] = there.in[0][i] = r.Real();
    ASSERT_EQ(host.Run(&here) | gpu.Run(&there), 0u) << round;
    // Sums near zero have few steps left of the values they came from.
    EXPECT_TRUE(HalfSteps(here.out[0], there.out[0]) <= 1.0 || Apart(here.out[0], there.out[0]) < 1e-3) << round;
  }
}

INSTANTIATE_TEST_SUITE_P(Kinds, GpuLayerTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
