// The small network format of the age and gender estimator: a description of layers over numbered blobs, and one stream
// of weights, both 32-bit floats. FAN_Load checks everything, so that a pass cannot fail and allocates nothing.
#pragma once

#include <cstdint>

#include "platform/memory.h"

struct FaceAttrNet;

struct FAN_Stream {
  const float* values = nullptr;
  int64_t count = 0;
};

// 0; 4 no memory; 5 the description contradicts itself, or doesn't use the weights up exactly.
int32_t FAN_Load(TMemHandle memory, FAN_Stream tokens, FAN_Stream weights, FaceAttrNet** net);
void FAN_Free(TMemHandle memory, FaceAttrNet* net);

struct FAN_Shape {
  int32_t c = 0, h = 0, w = 0;
  int64_t size() const { return static_cast<int64_t>(c) * h * w; }
  bool operator==(const FAN_Shape&) const = default;
};

// Runs the network on an image of the input's size, `channels` bytes a pixel.
void FAN_Forward(FaceAttrNet* net, const uint8_t* image, int32_t pitch);

// What a network has, and what the last pass gave. Numbers count layers of one kind in their order.
enum class FAN_Kind : int32_t {
  kInput,
  kConvolution,
  kPooling,
  kInnerProduct,
  kRelu,
  kSigmoid,
  kSoftmax,
  kArgMax,
  kOutput,
  kSplit = 10,
  kConcat,
  kLrn,
  kNormAffine,
  kBatchNorm,
  kScale,
  kEltwise,
};
int32_t FAN_Count(const FaceAttrNet* net, FAN_Kind kind);
FAN_Shape FAN_ShapeOf(const FaceAttrNet* net, FAN_Kind kind, int32_t number);  // of the layer's output
const float* FAN_ValuesOf(const FaceAttrNet* net, FAN_Kind kind, int32_t number);
