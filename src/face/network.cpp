#include "face/network.h"

#include <atomic>
#include <cstring>

#include "data/embedded.h"

namespace face {
namespace {

#define BOXES                      \
  {                                \
    { "detection_out", 1, 200, 6 } \
  }
// The means of the first kind are listed as red, green, blue while the planes are blue, green, red: the networks know.
constexpr NetRow kRows[] = {
    {"fd_net1", "blob1", 3, 256, false, {123.68f, 116.78f, 103.94f}, {0.017f, 0.017f, 0.017f}, BOXES},
    {"fd_net2", "blob1", 3, 256, false, {123.68f, 116.78f, 103.94f}, {0.017f, 0.017f, 0.017f}, BOXES},
    {"fd_net3", "data", 3, 192, false, {104, 117, 123}, {1, 1, 1}, BOXES},
    {"fd_net4", "data", 3, 192, false, {104, 117, 123}, {1, 1, 1}, BOXES},
    {"fd_net5", "blob1", 3, 128, false, {123.68f, 116.78f, 103.94f}, {0.017f, 0.017f, 0.017f}, BOXES},
    {"fd_net6", "blob1", 3, 128, false, {123.68f, 116.78f, 103.94f}, {0.017f, 0.017f, 0.017f}, BOXES},
    {"fd_net7", "data", 1, 64, false, {128}, {0.0078125f}, {{"prob", 2, 1, 1}}},
    {"fd_net8",
     "blob1",
     3,
     64,
     false,
     {103.52f, 116.28f, 123.675f},
     {0.017f, 0.017f, 0.017f},
     {{"fc_blob3", 10, 1, 1}}},
    {"lt_initial", "data", 1, 64, true, {128}, {0.00390625f}, {{"fc58", 1, 1, 58}}},
    {"lt_main",
     "data",
     1,
     256,
     true,
     {128},
     {0.00390625f},
     {{"fc452", 1, 1, 452}, {"ip2_cls_2", 1, 1, 2}, {"fc226", 1, 1, 226}}},
    {"lt_mouth", "data", 1, 128, true, {128}, {0.00390625f}, {{"fc80", 1, 1, 80}}},
    {"lt_eye", "data", 1, 64, true, {128}, {0.00390625f}, {{"fc48", 1, 1, 48}}},
    {"lt_iris", "data", 1, 64, true, {128}, {0.00390625f}, {{"fc34", 1, 1, 34}}},
    {"lt_brow", "data", 1, 64, true, {128}, {0.00390625f}, {{"fc40", 1, 1, 40}}},
    {"lt_nose", "data", 1, 64, true, {128}, {0.00390625f}, {{"fc54", 1, 1, 54}}},
};
#undef BOXES

std::atomic<NetworkDouble*> g_double{nullptr};

EmbeddedBytes File(const NetRow& row, const char* ending) {
  char name[64] = "networks/";
  std::strcat(std::strcat(name, row.file), ending);
  return EmbeddedFile(name);
}

int32_t Size(const NetOutput& output) { return output.name != nullptr ? output.c * output.h * output.w : 0; }

}  // namespace

const NetRow& RowOf(Net net) { return kRows[static_cast<int>(net)]; }

void SetNetworkDouble(NetworkDouble* stand_in) { g_double = stand_in; }

bool Exists(Net net) {
  if (NetworkDouble* stand_in = g_double) return stand_in->Exists(net);
  return File(RowOf(net), ".proto").size > 0;
}

Result Network::Create(TMemHandle memory, Net net, const Network* twin) {
  there_ = false;
  net_ = net;
  const NetRow& row = RowOf(net);
  int32_t count = 0;
  for (const NetOutput& output : row.outputs) count += Size(output);
  values_ = MemBlock<float>::Zeroed(memory, count);
  if (!values_) return kFaceNoMemory;
  float* next = values_.get();
  for (int i = 0; i < 3; ++i) {
    outputs_[i] = next;
    next += Size(row.outputs[i]);
  }
  if (g_double != nullptr) {
    there_ = Exists(net);
    return there_ ? kOk : kFaceNoNetwork;
  }

  if (twin != nullptr && twin->handle_ != nullptr) {
    handle_.reset(rvSuperNetShare(1, twin->handle_.get()));
    there_ = handle_ != nullptr;
    return there_ ? kOk : kFaceNoMemory;
  }
  const EmbeddedBytes description = File(row, ".proto"), weights = File(row, ".param");
  if (!description) return kFaceNoNetwork;
  SuperNetInf what{};
  what.recordSize = sizeof what;
  what.inputCount = 1;
  what.protoLen = static_cast<uint32_t>(description.size / sizeof(float));
  what.paramBytes = static_cast<uint32_t>(weights.size);
  what.proto = reinterpret_cast<const float*>(description.data);
  what.param = weights.data;
  NetInpImgInf& input = what.inputs[0];
  input.recordSize = sizeof input;
  std::strncpy(input.name, row.input, sizeof input.name - 1);
  input.hasMean = input.hasNorm = 1;
  input.pixelMode = row.bytes ? kRavelGrey : kRavelPlanes;
  input.mean = row.mean;
  input.norm = row.norm;
  handle_.reset(rvSuperNetCreate(1, &what));
  there_ = handle_ != nullptr;
  return there_ ? kOk : kFaceNoMemory;  // the library's own networks are sound
}

bool Network::Run(const void* pixels) {
  if (!there_) return false;
  if (NetworkDouble* stand_in = g_double) return stand_in->Run(net_, pixels, outputs_);
  const NetRow& row = RowOf(net_);
  const auto side = static_cast<uint32_t>(row.side), channels = static_cast<uint32_t>(row.channels);
  NetInferInf run{};
  run.recordSize = sizeof run;
  run.inputCount = 1;
  run.inputs[0] = {
      sizeof(NetImgInf),        row.bytes ? kRavelBytes : kRavelFloats, {}, channels, side, side, side, side * side,
      const_cast<void*>(pixels)};
  std::strncpy(run.inputs[0].name, row.input, sizeof run.inputs[0].name - 1);
  for (int i = 0; i < 3 && row.outputs[i].name != nullptr; ++i) {
    const NetOutput& output = row.outputs[i];
    const auto c = static_cast<uint32_t>(output.c), h = static_cast<uint32_t>(output.h),
               w = static_cast<uint32_t>(output.w);
    run.outputs[i] = {sizeof(NetImgInf), kRavelFloats, {}, c, h, w, w, h * w, outputs_[i]};
    std::strncpy(run.outputs[i].name, output.name, sizeof run.outputs[i].name - 1);
    run.outputCount = static_cast<uint32_t>(i) + 1;
  }
  return rvSuperNetForward(handle_.get(), 1, &run) == 0;
}

}  // namespace face
