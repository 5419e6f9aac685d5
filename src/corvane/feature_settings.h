// The settings of the features that work on one composite context. Each feature declares its own block in its own
// folder and asks for it by type; the context only keeps it.
#pragma once

#include <cstddef>
#include <cstdlib>
#include <new>
#include <type_traits>

namespace corvane {

class FeatureSettingsStore {
 public:
  // The block of this type, with its default values when nobody asked for it before. It stays where it is.
  template <typename Block>
  Block& Of() {
    static_assert(std::is_trivially_destructible_v<Block> && alignof(Block) <= alignof(std::max_align_t));
    if (void* block = Find(&kKind<Block>)) return *static_cast<Block*>(block);
    const size_t size = (sizeof(Block) + alignof(std::max_align_t) - 1) & ~(alignof(std::max_align_t) - 1);
    if (count_ == kMostBlocks || used_ + size > kBytes) std::abort();  // a new feature needs larger numbers below
    Entry& entry = entries_[count_++];
    entry = {&kKind<Block>, bytes_ + used_};
    used_ += size;
    return *new (entry.block) Block;
  }

  template <typename Block>
  const Block& Of() const {
    static const Block kDefaults;
    const void* block = Find(&kKind<Block>);
    return block != nullptr ? *static_cast<const Block*>(block) : kDefaults;
  }

 private:
  static constexpr size_t kMostBlocks = 32, kBytes = 4096;
  template <typename Block>
  static constexpr char kKind = 0;  // its address tells the types apart

  struct Entry {
    const char* kind;
    void* block;
  };

  void* Find(const char* kind) const {
    for (size_t i = 0; i < count_; ++i)
      if (entries_[i].kind == kind) return entries_[i].block;
    return nullptr;
  }

  Entry entries_[kMostBlocks] = {};
  size_t count_ = 0, used_ = 0;
  alignas(std::max_align_t) std::byte bytes_[kBytes] = {};
};

}  // namespace corvane
