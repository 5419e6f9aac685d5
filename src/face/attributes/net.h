// The small network format of the age and gender estimator: a description of layers over numbered blobs, and one stream
// of weights, both 32-bit floats. FAN_Load checks everything, so that a pass cannot fail and allocates nothing.
#pragma once

#include <cstdint>

#include "face/codes.h"
#include "platform/memory.h"

struct FaceAttrNet;

namespace face {

struct NetStream {
  const float* values = nullptr;
  int64_t count = 0;
};

}  // namespace face

// 0; 4 no memory; 5 the description contradicts itself, or doesn't use the weights up exactly.
Result FAN_Load(TMemHandle memory, face::NetStream tokens, face::NetStream weights, FaceAttrNet** net);
void FAN_Free(TMemHandle memory, FaceAttrNet* net);

namespace face {

struct LayerShape {
  int32_t c = 0, h = 0, w = 0;
  int64_t size() const { return static_cast<int64_t>(c) * h * w; }
  bool operator==(const LayerShape&) const = default;
};

// Rows of samples, `pitch` bytes apart, channels side by side.
enum SampleKind : int32_t { kSampleBytes = 1, kSampleWords = 2, kSampleNumbers = 3, kSampleFloats = 4 };

}  // namespace face

struct FAN_Image {
  face::SampleKind kind;
  int32_t rows, columns, channels, pitch;
  uint8_t* data;  // in the same block
};
// All 0. Null for a size below 1, another kind of samples, or without memory.
FAN_Image* FAN_CreateImage(TMemHandle memory, int32_t rows, int32_t columns, int32_t channels, face::SampleKind kind);
void FAN_FreeImage(TMemHandle memory, FAN_Image** image);  // *image becomes null

// Runs the network on bytes of the input's size, channels side by side. What it decided comes out in the order of its
// layers, one entry for each arg-max layer (its first position: which channel is the largest, and how large) and all
// values of each output layer. What isn't wanted may be null.
void FAN_Forward(FaceAttrNet* net, const uint8_t* image, int32_t pitch, int32_t* decisions, float* maxima,
                 float* outputs);

namespace face {

// What a network has, and what a layer gave in the last pass. Numbers count layers of one kind in their order.
enum class LayerKind : int32_t {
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
int32_t LayerCount(const FaceAttrNet* net, LayerKind kind);
LayerShape LayerShapeOf(const FaceAttrNet* net, LayerKind kind, int32_t number);  // of the layer's output
const float* LayerValuesOf(const FaceAttrNet* net, LayerKind kind, int32_t number);

}  // namespace face
