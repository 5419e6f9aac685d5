// The CPU engine against OpenCV's, one thread each: single convolutions, and the networks that ship.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

#include "data/embedded.h"
#include "nn/cpu/super_net.h"
#include "nn/model/writer.h"
#include "opencv_net.h"

namespace {

// Times networks in our CPU engine and in OpenCV, both fed from the same description words and
// weight bytes. main() writes the small convolution networks into memory, adds the embedded ones
// that it finds, and registers two rows for each. A Bytes only borrows its memory, so what it
// points at has to live until the benchmarks have run. The OpenCV row also runs our engine once
// after the timing and reports an error if the first outputs disagree.
struct Bytes {
  const float* words;
  int64_t count;
  const void* weights;
  int64_t size;
};

class Network {
 public:
  explicit Network(const Bytes& bytes) {
    const char* why = nullptr;
    nn::ReadDescription(bytes.words, bytes.count, nn::Dialect::kCpu, &model_, &why);
    SuperNetInf inf = {};
    inf.inputCount = 1;
    inf.proto = bytes.words, inf.protoLen = static_cast<uint32_t>(bytes.count);
    inf.param = bytes.weights, inf.paramBytes = static_cast<uint32_t>(bytes.size);
    std::strcpy(inf.inputs[0].name, model_.inputs[0].text);
    inf.inputs[0].pixelMode = kRavelPlanes;
    nets_ = rvSuperNetCreate(1, &inf);

    const nn::TensorRef& in = model_.tensors[0];
    const int sizes[] = {1, in.c, in.h, in.w};
    planes = cv::Mat(4, sizes, CV_32F);
    // A fixed seed gives the same input in every run of the program, so timings and differences
    // can be repeated.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> values(-1, 1);
    for (size_t i = 0; i < planes.total(); ++i) reinterpret_cast<float*>(planes.data)[i] = values(random);
    run_.inputCount = 1;
    run_.outputCount = static_cast<uint32_t>(model_.outputCount);
    // run_ keeps bare pointers into planes and results. Neither may be resized or replaced after
    // the constructor, or Run() would read and write the old memory.
    Fill(model_.inputs[0].text, in, planes.data, &run_.inputs[0]);
    for (int i = 0; i < model_.outputCount; ++i) {
      const nn::TensorRef* out = nullptr;
      // The loop doesn't stop at a match: if several tensors carry the output's id, the last one
      // gives the shape.
      for (const nn::TensorRef& tensor : model_.tensors)
        if (tensor.id == model_.outputs[i].id) out = &tensor;
      results[i].resize(static_cast<size_t>(out->c) * out->h * out->w);
      Fill(model_.outputs[i].text, *out, results[i].data(), &run_.outputs[i]);
    }
  }
  ~Network() { rvSuperNetRelease(1, nets_); }
  uint32_t Run() { return rvSuperNetForward(nets_, 1, &run_); }

  cv::Mat planes;
  std::vector<float> results[6];

 private:
  // Describes tightly packed planes, with pitches counted in elements. A tensor of 24 x 96 x 96
  // gets a row pitch of 96 and a plane pitch of 9216; h and w must be set before their product is
  // taken.
  static void Fill(const char* name, const nn::TensorRef& shape, void* data, NetImgInf* to) {
    std::strcpy(to->name, name);
    to->elementType = kRavelFloats;
    to->c = static_cast<uint32_t>(shape.c), to->h = static_cast<uint32_t>(shape.h);
    to->w = to->rowPitch = static_cast<uint32_t>(shape.w);
    to->planePitch = to->h * to->w;
    to->data = data;
  }
  nn::Description model_ = {};
  PST_RAVELNET** nets_;
  NetInferInf run_ = {};
};

void Ours(benchmark::State& state, const Bytes& bytes) {
  Network net(bytes);
  for (auto _ : state)
    if (net.Run() != 0) state.SkipWithError("failed");
}

void OpenCvs(benchmark::State& state, const Bytes& bytes) {
  cv::setNumThreads(1);
  Network net(bytes);
  OpenCvNet peer(bytes.words, bytes.count, bytes.weights, nn::Dialect::kCpu);
  cv::Mat result;
  for (auto _ : state) result = peer.Run(net.planes);
  // Outside the timed loop: this pass only fills results for the comparison.
  net.Run();
  // Starting above zero keeps the tolerance positive even if the peer's output is all zeros.
  double difference = 0, largest = 1e-9;
  for (size_t i = 0; i < result.total() && i < net.results[0].size(); ++i) {
    const double value = reinterpret_cast<float*>(result.data)[i];
    difference = std::max(difference, std::abs(value - net.results[0][i]));
    largest = std::max(largest, std::abs(value));
  }
  // The tolerance is relative: if the largest value is 5, a difference of up to 0.005 passes.
  if (difference > 1e-3 * largest) state.SkipWithError("the two networks differ");
}

struct Convolution {
  const char* name;
  int inputs, size;
  nn::ConvForm form;
};

// The pads make sizes come out even: 3x3 with stride 1 keeps 256, and 5x5 with stride 2 turns 192
// into (192 + 4 - 5) / 2 + 1 = 96. In the last row the group count equals the channels, so each
// output reads one input channel.
const Convolution kConvolutions[] = {
    {"3x3 8-8 256x256", 8, 256, {.out = 8, .kernel = 3, .pad = 1}},
    {"3x3 32-32 64x64", 32, 64, {.out = 32, .kernel = 3, .pad = 1}},
    {"3x3s2 8-16 256x256", 8, 256, {.out = 16, .kernel = 3, .stride = 2, .pad = 1}},
    {"5x5s2 3-24 192x192", 3, 192, {.out = 24, .kernel = 5, .stride = 2, .pad = 2}},
    {"1x1 24-24 96x96", 24, 96, {.out = 24, .kernel = 1}},
    {"3x3dw 24 96x96", 24, 96, {.out = 24, .kernel = 3, .pad = 1, .group = 24}},
};

nn::Written Write(const Convolution& c) {
  nn::Writer net(nn::Dialect::kCpu);
  std::mt19937 random(2);
  std::uniform_real_distribution<float> values(-1, 1);
  const auto some = [&](int count) {
    nn::Floats list(static_cast<size_t>(count));
    for (float& value : list) value = values(random);
    return list;
  };
  const int taps = c.form.kernel * c.form.kernel;
  const nn::TensorRef x = net.input("data", c.inputs, c.size, c.size);
  // Multiplying before dividing by the group keeps the count exact: 24 * 24 / 24 * 9 = 216 weights
  // for the grouped row. The two lists may be drawn in either order, which does no harm as both
  // engines read the finished bytes.
  net.output(net.conv(x, c.form, some(c.form.out * c.inputs / c.form.group * taps), some(c.form.out)), "out");
  return net.finish();
}

void Register(const std::string& name, const Bytes& bytes) {
  const auto add = [&](const std::string& who, auto function) {
    // Captures by value, because name, who and bytes are gone when the benchmark runs. That copies
    // the pointers in bytes, not the data behind them.
    benchmark::RegisterBenchmark((name + who).c_str(), [=](benchmark::State& state) {
      function(state, bytes);
    })->Unit(benchmark::kMillisecond);
  };
  add(" / ours", Ours);
  add(" / OpenCV", OpenCvs);
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<nn::Written> single;
  // All networks are written before the next loop takes their addresses, so the vector no longer
  // grows under them.
  for (const Convolution& convolution : kConvolutions) single.push_back(Write(convolution));
  for (size_t i = 0; i < single.size(); ++i)
    Register(kConvolutions[i].name, {single[i].words.data(), static_cast<int64_t>(single[i].words.size()),
                                     single[i].weights.data(), static_cast<int64_t>(single[i].weights.size())});
  for (const std::string name : {"lt_initial", "lt_main", "lt_iris"}) {
    const EmbeddedBytes words = EmbeddedFile("networks/" + name + ".proto");
    const EmbeddedBytes weights = EmbeddedFile("networks/" + name + ".param");
    // A network that isn't embedded gets no rows. The words are stored as bytes, hence the
    // division by 4 for a count of floats.
    if (words)
      Register(name, {reinterpret_cast<const float*>(words.data), static_cast<int64_t>(words.size / 4), weights.data,
                      static_cast<int64_t>(weights.size)});
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
