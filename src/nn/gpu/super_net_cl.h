// Neural networks on the GPU, and on every machine without one: larger networks that look at whole pictures.
//
//   SuperNetInfCL what = {};                // description, weights, how the input's pixels are prepared
//   PST_RAVELNETCL** nets = rvCreateNetCL_array(1, &what);    // null: refused, the log says why
//   NetCLInferInf run = {};                 // where the pixels are, where the results go
//   uint32_t code = rvForwardNetCL_array(nets, 1, &run);      // as often as wanted; 0 is success
//   rvReleaseNetCL_array(1, nets);
//
// An OpenCL GPU does the work where there is a sound one; everywhere else the same kernels run on the processor, with
// all its cores. Callers see no difference but the time. After a failed forward a network only serves for its release.
//
// A network is used by one thread at a time; different networks may run side by side.
#pragma once

#include <cstdint>

// How one input of a network is prepared: (value - mean) * norm.
struct NetInpImgInfCL {
  uint32_t reserved1;
  char name[32];     // as in the model
  uint32_t hasMean;  // 1: subtract the mean
  uint32_t hasNorm;  // 1: multiply by the norm
  uint32_t reserved2;
  uint32_t meanShape;  // 0: one mean and one norm a channel
  uint32_t pixelMode;  // 1: three bytes a pixel, channels in their order; 0x10002: the same, turned round; 4: grey
  const float* mean;   // copied
  const float* norm;   // copied
};

// A network to create.
struct SuperNetInfCL {
  uint32_t recordSize;  // 464; not read
  uint32_t nIn;         // inputs described below
  uint32_t protoLen;    // words of the description
  uint32_t paramBytes;  // bytes of the weights
  const float* proto;
  const void* param;
  NetInpImgInfCL inputs[6];
};

// A picture or an output buffer of the caller.
struct NetImgInfCL {
  uint32_t reserved;
  uint32_t elemType;  // 1: bytes, 116: floats; results are always floats
  char name[32];      // as in the model
  int32_t C, H, W;
  int32_t pitch;  // elements from row to row
  int64_t plane;  // elements from channel to channel
  void* data;
};

// One run of a network.
struct NetCLInferInf {
  uint32_t reserved;
  uint32_t nIn;
  uint32_t nOut;  // must equal the model's
  NetImgInfCL inputs[6];
  NetImgInfCL outputs[6];
};

static_assert(sizeof(NetInpImgInfCL) == 72 && sizeof(SuperNetInfCL) == 464);
static_assert(sizeof(NetImgInfCL) == 72 && sizeof(NetCLInferInf) == 880);

struct PST_RAVELNETCL;

// Null when one of the networks cannot be made; none is left behind then.
PST_RAVELNETCL** rvCreateNetCL_array(int32_t nNets, const SuperNetInfCL* infos);

// Runs the networks in order, up to the first that fails, and returns its code.
uint32_t rvForwardNetCL_array(PST_RAVELNETCL** handles, int32_t nNets, NetCLInferInf* recs);

void rvReleaseNetCL_array(int32_t nNets, PST_RAVELNETCL** handles);
