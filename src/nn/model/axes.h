// A tensor's axes, as both engines count them: 0 channels, 1 rows, 2 columns.
#pragma once

#include <cstdint>

namespace nn {

// Concat, Slice and Softmax name an axis of a tensor with `dims` dimensions as 256 * dims + its place among them. -1:
// there is no such axis.
inline int AxisOf(int32_t word, int32_t dims) {
  if (dims < 1 || dims > 3) return -1;
  const int64_t place = int64_t{word} - 256 * dims;
  return place >= 0 && place < dims ? static_cast<int>(place) + 3 - dims : -1;
}

template <class Tensor>
int32_t SizeAlong(int axis, const Tensor& tensor) {
  return axis == 0 ? tensor.c : axis == 1 ? tensor.h : tensor.w;
}

// Whether the parts, one behind the other along the axis, are the whole.
template <class Tensor>
bool PartsFit(int axis, const Tensor* parts, int32_t count, const Tensor& whole) {
  int64_t sum = 0;
  for (int32_t i = 0; i < count; ++i) {
    for (int other = 0; other < 3; ++other)
      if (other != axis && SizeAlong(other, parts[i]) != SizeAlong(other, whole)) return false;
    sum += SizeAlong(axis, parts[i]);
  }
  return sum == SizeAlong(axis, whole);
}

// Permute's word: which axis of the input each axis of the output is.
constexpr int kPermutations = 6;
constexpr int8_t kPermutation[kPermutations][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};

template <class Tensor>
bool IsPermuted(int32_t word, const Tensor& in, const Tensor& out) {
  if (word < 0 || word >= kPermutations) return false;
  for (int axis = 0; axis < 3; ++axis)
    if (SizeAlong(axis, out) != SizeAlong(kPermutation[word][axis], in)) return false;
  return true;
}

}  // namespace nn
