// The buffer below matrices and pictures: a count of its owners, then the elements.
#pragma once

#include <atomic>
#include <new>

#include "tv/tv.h"

namespace tv {

static_assert(sizeof(std::atomic<int32_t>) == sizeof(int32_t));

inline int32_t* AllocShared(int64_t bytes) {
  return new (alignedAlloc((static_cast<size_t>(bytes) + 7) & ~size_t{3})) int32_t(1);
}
inline uint8_t* ElementsOf(int32_t* block) { return reinterpret_cast<uint8_t*>(block + 1); }

inline void AddOwner(int32_t* block) {
  if (block != nullptr) std::atomic_ref(*block).fetch_add(1, std::memory_order_relaxed);
}
inline void DropOwner(int32_t* block) {
  if (block != nullptr && std::atomic_ref(*block).fetch_sub(1, std::memory_order_acq_rel) == 1) alignedFree(block);
}

}  // namespace tv
