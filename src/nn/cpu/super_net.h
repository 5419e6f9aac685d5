// Neural networks on the processor: small convolution networks that find faces and their landmarks.
//
//   SuperNetInf what = {};                  // description, weights, how the input's pixels are prepared
//   PST_RAVELNET** nets = rvSuperNetCreate(1, &what);       // null: refused, the log says why
//   NetInferInf run = {};                   // where the pixels are, where the results go
//   uint32_t code = rvSuperNetForward(nets, 1, &run);       // as often as wanted; 0 is success
//   rvSuperNetRelease(1, nets);
//
// Every call takes an array of networks; one is the usual number. A network keeps nothing of the caller's after a
// call. One thread at a time runs it, with the library's workers on its branches; different networks run side by side,
// also over shared weights.
#pragma once

#include <cstdint>

// The log, at the informational priority with the tag "RAVEL:", names what each code stands for.
using RavelErrorCode = uint32_t;
inline constexpr RavelErrorCode kRavelNoMemory = 0x1002;
inline constexpr RavelErrorCode kRavelBadModel = 0x1004;      // contradicts itself, or an input of it has no entry
inline constexpr RavelErrorCode kRavelNoInputLayer = 0x1005;  // the first layer must take the picture
inline constexpr RavelErrorCode kRavelWrongForm = 0x1007;     // no picture given for an input
inline constexpr RavelErrorCode kRavelNoBuffer = 0x1008;      // a layer reads more of a tensor than was written
inline constexpr RavelErrorCode kRavelOutputFailed = 0x1009;  // number, names or sizes of the caller's outputs
inline constexpr RavelErrorCode kRavelBadWeights = 0x100A;    // a block does not match its layer, or they end early
inline constexpr RavelErrorCode kRavelNoTensor = 0x1011;      // a layer reads a tensor that nobody has written
inline constexpr RavelErrorCode kRavelNullArgument = 0xFFFFFFFF;
// Codes below 0x1000 come from single layers.

// The caller's pixels. The low half names their bytes, the high half the planes wanted of them.
enum RavelPixelMode : uint32_t {
  kRavelGrey = 4,     // bytes, one per pixel
  kRavelPlanes = 16,  // planes without gaps, floats or bytes
};
enum RavelElement : uint32_t { kRavelBytes = 1, kRavelFloats = 116 };

// How one input of a network is prepared: (value - mean) * norm.
struct NetInpImgInf {
  uint32_t recordSize;  // 64; not read
  char name[20];        // as in the model
  uint32_t hasMean;     // 1: subtract the mean
  uint32_t hasNorm;     // 1: multiply by the norm
  uint32_t reserved;
  uint32_t meanShape;  // 0: one mean and one norm a channel, the only form that runs
  uint32_t pixelMode;
  const float* mean;  // copied
  const float* norm;  // copied
};

// A network to create.
struct SuperNetInf {
  uint32_t recordSize;  // 416; not read
  uint32_t inputCount;  // must equal the model's
  uint32_t protoLen;    // words of the description
  uint32_t paramBytes;  // bytes of the weights; 0: not known, then nothing checks that they are complete
  const float* proto;
  const void* param;
  NetInpImgInf inputs[6];
};

// A picture or an output buffer of the caller.
struct NetImgInf {
  uint32_t recordSize;   // 56; not read
  uint32_t elementType;  // RavelElement
  char name[20];         // as in the model
  uint32_t c, h, w;
  uint32_t rowPitch;    // elements; outputs only, input pixels have no gaps
  uint32_t planePitch;  // elements; outputs only
  void* data;
};

// One run of a network.
struct NetInferInf {
  uint32_t recordSize;  // 696; not read
  uint32_t inputCount;
  uint32_t outputCount;  // must equal the model's
  NetImgInf inputs[6];
  NetImgInf outputs[6];  // floats are written
  int32_t option;        // 0
};

static_assert(sizeof(NetInpImgInf) == 64 && sizeof(SuperNetInf) == 416);
static_assert(sizeof(NetImgInf) == 56 && sizeof(NetInferInf) == 696);

struct PST_RAVELNET;

// Null when one of the networks cannot be made; none is left behind then.
PST_RAVELNET** rvSuperNetCreate(int32_t nNets, const SuperNetInf* infs);

// Runs every network, also after one has failed, and returns all their codes OR-ed together.
uint32_t rvSuperNetForward(PST_RAVELNET** handles, int32_t nNets, NetInferInf* infs);

void rvSuperNetRelease(int32_t nNets, PST_RAVELNET** handles);

// Further networks over the weights of existing ones, for another thread. They are released like any other, in any
// order. Null without memory.
PST_RAVELNET** rvSuperNetShare(int32_t nNets, PST_RAVELNET* const* handles);
