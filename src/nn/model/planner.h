// Which tensors of a network share memory: a tensor takes a numbered buffer when it is written and gives it back after
// its last reader.
#pragma once

#include <cstdint>

namespace nn {

constexpr int kMaxBuffers = 255;

class BufferPlan {
 public:
  // The first free buffer that holds `size`, else a new one. 0 when there are too many already.
  int Take(int64_t size) {
    for (int i = 0; i < count_; ++i)
      if (!buffers_[i].used && buffers_[i].size >= size) return buffers_[i].used = true, i + 1;
    if (count_ == kMaxBuffers) return 0;
    buffers_[count_] = {size, true};
    return ++count_;
  }
  void Release(int number) { buffers_[number - 1].used = false; }
  int Count() const { return count_; }
  int64_t SizeOf(int number) const { return buffers_[number - 1].size; }

 private:
  struct Buffer {
    int64_t size;
    bool used;
  };
  Buffer buffers_[kMaxBuffers];
  int count_ = 0;
};

}  // namespace nn
