// Runs a network on the engine for large ones, and tells the time that each layer takes.
#include <chrono>
#include <cstdio>
#include <cstring>

#include "engines.h"
#include "nn/gpu/net.h"

std::string RunOnGpuEngine(const Task& task, Outputs* outputs) {
  const nn::Description& words = task.description;
  SuperNetInfCL inf = {};
  inf.nIn = static_cast<uint32_t>(words.inputCount);
  inf.proto = task.words.data(), inf.protoLen = static_cast<uint32_t>(task.words.size());
  inf.param = task.weights.data(), inf.paramBytes = static_cast<uint32_t>(task.weights.size());
  NetCLInferInf run = {};
  run.nIn = inf.nIn;
  run.nOut = static_cast<uint32_t>(words.outputCount);
  for (int i = 0; i < words.inputCount; ++i) {
    NetInpImgInfCL& input = inf.inputs[i];
    std::memcpy(input.name, words.inputs[i].text, sizeof input.name);
    input.pixelMode = task.PixelMode(i);
    input.hasMean = input.hasNorm = 1;
    input.mean = task.mean, input.norm = task.norm;
    NetImgInfCL& picture = run.inputs[i];
    std::memcpy(picture.name, words.inputs[i].text, sizeof picture.name);
    picture.elemType = 1;
    picture.C = 3, picture.H = task.picture.height, picture.W = picture.pitch = task.picture.width;
    picture.data = const_cast<uint8_t*>(task.picture.bgr.data());
  }
  for (int i = 0; i < words.outputCount; ++i) {
    const nn::TensorRef& t = task.TensorOf(words.outputs[i].id);
    NetImgInfCL& out = run.outputs[i];
    std::memcpy(out.name, words.outputs[i].text, sizeof out.name);
    out.C = t.c, out.H = t.h, out.W = out.pitch = t.w, out.plane = int64_t{t.h} * t.w;
    out.data = (*outputs)[static_cast<size_t>(i)].data();
  }
  const nngpu::Choice choice = task.device == "opencl" ? nngpu::Choice::kOpenCl
                               : task.device == "host" ? nngpu::Choice::kHost
                                                       : nngpu::Choice::kBest;
  std::unique_ptr<nngpu::Net> net;
  if (nngpu::CreateNet(inf, choice, &net) != 0) return "the network is refused; BELVISTA_LOG=info says why";
  uint32_t code = nngpu::RunNet(run, net.get());
  const auto now = [] { return std::chrono::steady_clock::now(); };
  const auto start = now();
  if (code == 0) code = nngpu::RunNet(run, net.get());
  const double whole = std::chrono::duration<double, std::milli>(now() - start).count();
  // Each launch by itself, waited for.
  for (const nngpu::Step& step : net->steps) {
    if (step.kind != nngpu::Step::kLaunch || code != 0) continue;
    const auto before = now();
    net->device->Launch(step.kernel.get(), step.columns, step.rows, step.slices, nullptr);
    net->device->Finish();
    const nngpu::Layer& layer = net->layers[static_cast<size_t>(step.layer)];
    std::printf("%4d %-16s %4d x %3d x %3d %10.1f us\n", layer.index,
                nn::FormOf(nn::Dialect::kGpu, layer.words.kind).name, layer.out->c, layer.out->h, layer.out->w,
                std::chrono::duration<double, std::micro>(now() - before).count());
  }
  std::printf("%s: %.3f ms\n", net->device->Name(), whole);
  net->device->Finish();
  return code == 0 ? "" : "the run failed with code " + std::to_string(code);
}
