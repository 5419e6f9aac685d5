// The fifteen networks that find and measure faces, as rows of one table: made and run alike.
#pragma once

#include <cstdint>
#include <memory>

#include "face/codes.h"
#include "nn/cpu/super_net.h"
#include "platform/memory.h"

namespace face {

enum class Net : uint8_t {
  kBox5Upright,  // the detector's, in the order of its eight networks
  kBox5Any,
  kBox3Upright,
  kBox3Any,
  kBox2Any,
  kBox2Upright,
  kVerify,
  kFivePoints,
  kInitial,  // the tracker's
  kMain,
  kMouth,
  kEye,
  kIris,
  kBrow,
  kNose,
};

struct NetOutput {
  const char* name;
  int32_t c, h, w;
};

struct NetRow {
  const char* file;  // below data/networks/, without its ending
  const char* input;
  int32_t channels, side;
  bool bytes;  // the input's elements: bytes or floats
  float mean[3], norm[3];
  NetOutput outputs[3];
};

const NetRow& RowOf(Net net);

class Network {
 public:
  // kFaceNoNetwork or kFaceNoMemory when it fails. With `twin`, a network of the same kind, both use its weights.
  Result Create(TMemHandle memory, Net net, const Network* twin = nullptr);
  explicit operator bool() const { return there_; }

  // `pixels`: the input's planes without gaps. False when the engine fails; the outputs are then worth nothing.
  bool Run(const void* pixels);
  const float* output(int i) const { return outputs_[i]; }

 private:
  struct Release {
    void operator()(PST_RAVELNET** handle) const { rvSuperNetRelease(1, handle); }
  };
  std::unique_ptr<PST_RAVELNET*, Release> handle_;
  MemBlock<float> values_;
  float* outputs_[3] = {};
  Net net_{};
  bool there_ = false;
};

// True when the file is there. The part networks may be missing.
bool Exists(Net net);

// For tests: stands in for every network made while it is set.
class NetworkDouble {
 public:
  virtual ~NetworkDouble() = default;
  virtual bool Exists(Net) { return true; }
  virtual bool Run(Net net, const void* pixels, float* const outputs[3]) = 0;  // false: the forward failed
};
void SetNetworkDouble(NetworkDouble* stand_in);  // null ends it

}  // namespace face
