// The GPU engine against OpenCV, with a network shaped like one that finds skin at 512 x 512: 742 million
// multiply-adds. The device is what the machine has: without a GPU the processor, with one thread and with all.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>

#include "nn/gpu/net.h"
#include "nn/model/writer.h"
#include "opencv_net.h"
#include "platform/workers.h"

namespace {

// Writes a network with made-up weights into memory and times it three ways: forward passes on a
// network that is kept, the full cycle of creating, running and releasing, and OpenCV's forward
// pass. Network() builds the bytes once and all rows share them; Run holds the input, the output
// and the records that point at both. Each benchmark sets the thread count before it creates its
// network.
class Shape {
 public:
  Shape() : net_(nn::Dialect::kGpu) {
    nn::TensorRef x = net_.input("data", 3, 512, 512);
    // The side shrinks from 512 to 256 here, then to 128, 64, 32 and 16 at steps 0, 1, 3 and 5 of
    // the loop. The deconvolutions by 4 and by 8 bring 16 back to 64 and 512, the size that Run
    // expects of the output.
    x = Conv(x, 21, 3, 2, 1, true);
    static constexpr int outputs[] = {53, 122, 122, 245, 245, 474, 477, 480, 477, 480, 483};
    for (int i = 0; i < 11; ++i) {
      const bool halve = i == 0 || i == 1 || i == 3 || i == 5;
      // A pair of layers: a 3x3 convolution with one group per channel, then a 1x1 that mixes the
      // channels and sets their number.
      x = Conv(Conv(x, x.c, 3, halve ? 2 : 1, x.c, true), outputs[i], 1, 1, 1, true);
    }
    x = Deconv(Conv(Conv(x, 80, 1, 1, 1, false), 64, 3, 1, 1, false), 32, 4);
    x = Conv(Deconv(Conv(x, 32, 1, 1, 1, false), 10, 8), 2, 3, 1, 1, false);
    net_.output(x, "clftopout");
  }
  nn::Written Written() { return net_.finish(); }

 private:
  nn::Floats Some(int64_t count, float size) {
    nn::Floats values(static_cast<size_t>(count));
    for (float& value : values) {
      seed_ = seed_ * 1664525 + 1013904223;
      // The upper 24 bits fit a float exactly, so the values lie from -size / 2 up to, but not
      // including, size / 2. The first seed becomes 1015568748, its upper bits 3967065, and with a
      // size of 0.577 the first weight is about -0.152.
      value = (static_cast<float>(seed_ >> 8) / 16777216.0f - 0.5f) * size;
    }
    return values;
  }
  nn::TensorRef Conv(nn::TensorRef x, int out, int kernel, int stride, int group, bool relu) {
    const int depth = x.c / group * kernel * kernel;
    // Dividing by the root of the number of weights behind one output keeps the values at a
    // similar scale from layer to layer, so that they neither explode nor fade over this depth.
    // The first layer has 3 * 3 * 3 = 27 of them, which gives 3 / 5.196 = 0.577.
    const nn::Floats weights = Some(int64_t{out} * depth, 3.0f / std::sqrt(static_cast<float>(depth)));
    x = net_.conv(x, {.out = out, .kernel = kernel, .stride = stride, .pad = kernel / 2, .group = group}, weights,
                  Some(out, 0.1f));
    return relu ? net_.relu(x) : x;
  }
  nn::TensorRef Deconv(nn::TensorRef x, int out, int kernel) {
    const nn::Floats weights = Some(int64_t{out} * x.c * kernel * kernel, 0.2f);
    // With a stride equal to the kernel, each input pixel fills a block of its own and no blocks
    // overlap.
    return net_.deconv(x, {.out = out, .kernel = kernel, .stride = kernel}, weights, Some(out, 0.1f));
  }

  nn::Writer net_;
  uint32_t seed_ = 1;
};

const nn::Written& Network() {
  // Lives until the program ends, so the pointers that Run takes into it stay valid.
  static const nn::Written network = Shape().Written();
  return network;
}

struct Run {
  std::vector<float> in = std::vector<float>(3 * 512 * 512), out = std::vector<float>(2 * 512 * 512);
  SuperNetInfCL what = {};
  NetCLInferInf record = {};
  Run() {
    const nn::Written& net = Network();
    // Covers -1 to 1. As 512 % 251 = 10, each row begins 10 steps further on and neighbouring rows
    // differ.
    for (size_t i = 0; i < in.size(); ++i) in[i] = static_cast<float>(i % 251) / 125 - 1;
    what.nIn = 1;
    what.proto = net.words.data(), what.protoLen = static_cast<uint32_t>(net.words.size());
    what.param = net.weights.data(), what.paramBytes = static_cast<uint32_t>(net.weights.size());
    std::strcpy(what.inputs[0].name, "data");
    what.inputs[0].pixelMode = 16;
    record.nIn = record.nOut = 1;
    // The record points into this object's vectors; a copied Run would still use those of the
    // original. Planes are tightly packed, 512 floats to a row.
    record.inputs[0] = {0, 116, "data", 3, 512, 512, 512, 512 * 512, in.data()};
    record.outputs[0] = {0, 116, "clftopout", 2, 512, 512, 512, 512 * 512, out.data()};
  }
};

// Any count but 1 asks for -1, all threads: the rows named 8 don't ask for exactly eight.
void SetThreads(int64_t threads) { platform::SetWorkerThreads(threads == 1 ? 0 : -1); }

void Forward(benchmark::State& state) {
  SetThreads(state.range(0));
  Run run;
  PST_RAVELNETCL** nets = rvCreateNetCL_array(1, &run.what);
  for (auto _ : state)
    if (rvForwardNetCL_array(nets, 1, &run.record) != 0) return state.SkipWithError("failed");
  // The device and the image bytes belong to the network, so they are read before its release.
  const nngpu::Net& net = *nets[0]->net;
  state.counters["image MB"] = static_cast<double>(net.imageBytes) * 1e-6;
  state.SetLabel(net.device->Name());
  rvReleaseNetCL_array(1, nets);
  platform::SetWorkerThreads(-1);
}

// What a picture costs when its network comes and goes with it.
void CreateForwardRelease(benchmark::State& state) {
  SetThreads(state.range(0));
  Run run;
  for (auto _ : state) {
    PST_RAVELNETCL** nets = rvCreateNetCL_array(1, &run.what);
    if (nets == nullptr || rvForwardNetCL_array(nets, 1, &run.record) != 0) state.SkipWithError("failed");
    rvReleaseNetCL_array(1, nets);
  }
  platform::SetWorkerThreads(-1);
}

void OpenCvForward(benchmark::State& state) {
  cv::setNumThreads(state.range(0) == 1 ? 1 : -1);
  Run run;
  const nn::Written& net = Network();
  OpenCvNet peer(net.words.data(), static_cast<int64_t>(net.words.size()), net.weights.data(), nn::Dialect::kGpu);
  const int sizes[] = {1, 3, 512, 512};
  // Wraps run.in without a copy: both engines read the same input.
  const cv::Mat planes(4, sizes, CV_32F, run.in.data());
  cv::Mat result;
  for (auto _ : state) result = peer.Run(planes);
  // Our pass comes after the timed loop and fills run.out for the comparison.
  PST_RAVELNETCL** nets = rvCreateNetCL_array(1, &run.what);
  rvForwardNetCL_array(nets, 1, &run.record);
  rvReleaseNetCL_array(1, nets);
  double difference = 0, largest = 0;
  for (size_t i = 0; i < run.out.size(); ++i) {
    const double value = reinterpret_cast<float*>(result.data)[i];
    difference = std::max(difference, std::abs(value - run.out[i]));
    largest = std::max(largest, std::abs(value));
  }
  if (difference > 0.02 * largest) state.SkipWithError("the two networks differ");
}

// Real time counts because workers share the load; the CPU time of the calling thread would miss
// their part.
BENCHMARK(Forward)->ArgName("threads")->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(CreateForwardRelease)->ArgName("threads")->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(OpenCvForward)->ArgName("threads")->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
