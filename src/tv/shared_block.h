// The buffer below matrices and pictures: a count of its owners, then the elements.
#pragma once

#include <new>

#include "tv/tv.h"

namespace tv {

inline int32_t* AllocShared(int64_t bytes) {
  return new (alignedAlloc((static_cast<size_t>(bytes) + 7) & ~size_t{3})) int32_t(1);
}
inline uint8_t* ElementsOf(int32_t* block) { return reinterpret_cast<uint8_t*>(block + 1); }

// The compiler's own atomics: the library of phones has no std::atomic_ref yet.
inline void AddOwner(int32_t* block) {
  if (block != nullptr) __atomic_fetch_add(block, 1, __ATOMIC_RELAXED);
}
inline void DropOwner(int32_t* block) {
  if (block != nullptr && __atomic_fetch_sub(block, 1, __ATOMIC_ACQ_REL) == 1) alignedFree(block);
}

}  // namespace tv
