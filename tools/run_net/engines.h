// What run_net asks of the two engines.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "nn/model/description.h"
#include "tools/common/picture.h"

struct Task {
  std::vector<float> words;
  std::vector<char> weights;
  nn::Description description;
  Picture picture;
  float mean[3], norm[3];
  bool gpu;            // the dialect
  std::string device;  // of the GPU engine: best, host or opencl

  const nn::TensorRef& TensorOf(int32_t id) const {
    int64_t i = 0;
    while (description.tensors[i].id != id) ++i;
    return description.tensors[i];
  }
  // The picture's bytes are blue, green, red.
  uint32_t PixelMode(int input) const { return TensorOf(description.inputs[input].id).c == 1 ? 0x40002 : 1; }
};

using Outputs = std::vector<std::vector<float>>;  // without gaps, in the description's order

// Run the network twice, time the second pass and print its layers. Both return an empty string or what went wrong.
std::string RunOnCpuEngine(const Task& task, Outputs* outputs);
std::string RunOnGpuEngine(const Task& task, Outputs* outputs);
