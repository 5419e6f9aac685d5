#include "nn/gpu/super_net_cl.h"

#include <cstdlib>

#include "nn/gpu/net.h"

namespace {

using nngpu::Fail;
using nngpu::Log;

// The device may still read what the network owns.
void Empty(PST_RAVELNETCL* handle) {
  if (handle->net == nullptr) return;
  handle->net->device->Finish();
  handle->net.reset();
}

uint32_t Forward(PST_RAVELNETCL* handle, const NetCLInferInf& run) {
  if (handle == nullptr || handle->net == nullptr) return nngpu::kOutputFailed;
  const nngpu::Net& net = *handle->net;
  if (!net.layers.empty() && net.layers[0].words.kind != nn::kInpImg)
    return Fail(nngpu::kNoInputLayer, "The first layer is not InpImg.\n");
  const uint32_t code = nngpu::Guarded(nngpu::kNoMemory, [&] { return nngpu::RunNet(run, handle->net.get()); });
  if (code == 0) return 0;
  if (static_cast<int32_t>(code) < 0) nngpu::Distrust(*net.device, "a forward pass failed");
  Empty(handle);
  return code;
}

}  // namespace

PST_RAVELNETCL** rvCreateNetCL_array(int32_t nNets, const SuperNetInfCL* infos) {
  if (infos == nullptr) return Log("NULL == pstSuperNetInf \n"), nullptr;
  const size_t count = nNets > 0 ? static_cast<size_t>(nNets) : 1;
  PST_RAVELNETCL** handles = static_cast<PST_RAVELNETCL**>(std::calloc(count, sizeof(PST_RAVELNETCL*)));
  if (handles == nullptr) return Log("malloc PST_RAVELNETCL buffer error!\n"), nullptr;
  for (int32_t i = 0; i < nNets; ++i) {
    const uint32_t code = nngpu::Guarded(nngpu::kNoMemory, [&] {
      handles[i] = new PST_RAVELNETCL;
      return nngpu::CreateNet(infos[i], nngpu::Choice::kBest, &handles[i]->net);
    });
    if (code == 0) continue;
    Log("iNetIdx: %d Err: %x \n", i, code);
    rvReleaseNetCL_array(nNets, handles);
    return nullptr;
  }
  return handles;
}

uint32_t rvForwardNetCL_array(PST_RAVELNETCL** handles, int32_t nNets, NetCLInferInf* recs) {
  if (recs == nullptr) return Fail(nngpu::kNullArgument, "Error: NULL == pstNetCLInferInf \n");
  if (handles == nullptr) return Fail(nngpu::kNullArgument, "Error: NULL == pstRavelNetHandle \n");
  for (int32_t i = 0; i < nNets; ++i) {
    const uint32_t code = Forward(handles[i], recs[i]);
    if (code != 0) return Fail(code, "iNetIdx: %d Err: %x \n", i, code);
  }
  return 0;
}

void rvReleaseNetCL_array(int32_t nNets, PST_RAVELNETCL** handles) {
  if (handles == nullptr) return Log("NULL == pstSuperNetCLInf \n");
  for (int32_t i = 0; i < nNets; ++i) {
    if (handles[i] == nullptr) continue;
    Empty(handles[i]);
    delete handles[i];
  }
  std::free(handles);
}
