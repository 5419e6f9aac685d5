// The layers of the estimator's networks: one row per kind.
#pragma once

#include "face/attributes/net.h"

inline constexpr int64_t kFanSlack = 64;  // values that the convolution loop may read beyond an array

struct FAN_Layer;

namespace face {

struct LayerRow {
  LayerKind kind;
  int32_t fields;
  bool in_place;  // may write the blob that it reads
  // Works out output, weights and scratch from fields and input. False: impossible fields.
  bool (*shape)(FAN_Layer*);
  // Brings the weights into the order that `run` wants.
  void (*load)(const FAN_Layer&, const float* from, float* to);
  void (*run)(const FAN_Layer&);
};

}  // namespace face

struct FAN_Blob {
  face::LayerShape shape;  // size 0 until a layer writes it
  float* data;
};

struct FAN_Layer {
  const face::LayerRow* kind;
  float field[9];
  int32_t bottom_count, top_count;
  const int32_t* references;  // blob numbers: the bottoms, then the tops
  const FAN_Blob* blobs;
  face::LayerShape in, out;  // `in` is the last bottom's
  int64_t weight_count, scratch;
  const float *weights, *image;
  float* work;

  int32_t Int(int i) const { return static_cast<int32_t>(field[i]); }
  const FAN_Blob& bottom(int32_t i) const { return blobs[references[i]]; }
  float* top(int32_t i) const { return blobs[references[bottom_count + i]].data; }
};

namespace face {

const LayerRow* LayerRowOf(int32_t kind);  // null: no such kind

}  // namespace face
