// A network's unchanging half.
#pragma once

#include <atomic>

#include "nn/cpu/net.h"

namespace nncpu {

struct Model {
  std::atomic<int32_t> owners{1};
  nn::Description words;
  MemBlock<Tensor> tensors;  // as in `words`
  MemBlock<Layer> layers;
  MemBlock<float> weights;
  int64_t memory = 0;                   // floats that a run needs: buffers, then scratch
  int64_t scratch = 0;                  // where the scratch starts
  int32_t results[nn::kMaxNames] = {};  // tensors that are outputs of the network
  int32_t resultCount = 0;
};

}  // namespace nncpu

// One thread's half.
struct PST_RAVELNET {
  nncpu::Model* model;
  MemBlock<nncpu::Tensor> tensors;
  MemBlock<nncpu::Layer> layers;
  MemBlock<float> memory;
  bool cleared = false;  // by the first run: until then the memory takes no room
};
