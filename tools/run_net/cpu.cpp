// Runs a network on the engine for small ones, and tells the time that each layer takes.
#include <chrono>
#include <cstdio>
#include <cstring>

#include "engines.h"
#include "nn/cpu/net.h"

namespace {

class Clock : public nncpu::LayerWatcher {
 public:
  void Ran(const nncpu::Layer& layer) override {
    const double time = std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - last_).count();
    const nncpu::Tensor& out = *layer.out;
    std::printf("%4d %-16s %4d x %3d x %3d %10.1f us\n", layer.index,
                nn::FormOf(nn::Dialect::kCpu, layer.words.kind).name, out.c, out.h, out.w, time);
    total_ += time;
    last_ = std::chrono::steady_clock::now();
  }
  double Total() const { return total_; }

 private:
  std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
  double total_ = 0;
};

}  // namespace

std::string RunOnCpuEngine(const Task& task, Outputs* outputs) {
  const nn::Description& words = task.description;
  SuperNetInf inf = {};
  inf.inputCount = static_cast<uint32_t>(words.inputCount);
  inf.proto = task.words.data(), inf.protoLen = static_cast<uint32_t>(task.words.size());
  inf.param = task.weights.data(), inf.paramBytes = static_cast<uint32_t>(task.weights.size());
  NetInferInf run = {};
  run.inputCount = inf.inputCount;
  run.outputCount = static_cast<uint32_t>(words.outputCount);
  for (int i = 0; i < words.inputCount; ++i) {
    NetInpImgInf& input = inf.inputs[i];
    std::memcpy(input.name, words.inputs[i].text, sizeof input.name);
    input.pixelMode = task.PixelMode(i);
    input.hasMean = input.hasNorm = 1;
    input.mean = task.mean, input.norm = task.norm;
    NetImgInf& picture = run.inputs[i];
    std::memcpy(picture.name, words.inputs[i].text, sizeof picture.name);
    picture.elementType = kRavelBytes;
    picture.c = 3, picture.h = static_cast<uint32_t>(task.picture.height);
    picture.w = static_cast<uint32_t>(task.picture.width);
    picture.data = const_cast<uint8_t*>(task.picture.bgr.data());
  }
  for (int i = 0; i < words.outputCount; ++i) {
    const nn::TensorRef& t = task.TensorOf(words.outputs[i].id);
    NetImgInf& out = run.outputs[i];
    std::memcpy(out.name, words.outputs[i].text, sizeof out.name);
    out.c = static_cast<uint32_t>(t.c), out.h = static_cast<uint32_t>(t.h);
    out.w = out.rowPitch = static_cast<uint32_t>(t.w), out.planePitch = out.h * out.w;
    out.data = (*outputs)[static_cast<size_t>(i)].data();
  }
  PST_RAVELNET** nets = rvSuperNetCreate(1, &inf);
  if (nets == nullptr) return "the network is refused; BELVISTA_LOG=info says why";
  rvSuperNetForward(nets, 1, &run);
  Clock clock;
  const uint32_t code = nncpu::RunNet(nets[0], run, &clock);
  rvSuperNetRelease(1, nets);
  std::printf("%.3f ms\n", clock.Total() / 1000);
  return code == 0 ? "" : "the run failed with code " + std::to_string(code);
}
