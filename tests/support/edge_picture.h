// Pictures as in cameras' buffers, which may end with a page of memory.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <utility>

#include "belvista/belvista.h"
#include "imgconv/formats.h"

// A picture whose planes each end where no memory follows, with `gap` bytes between rows and none behind the last.
class EdgePicture {
 public:
  EdgePicture(uint32_t format, int32_t width, int32_t height, int32_t gap = 0) {
    desc.format = format;
    desc.width = width;
    desc.height = height;
    const int64_t page = sysconf(_SC_PAGESIZE);
    for (int p = 0; p < imgconv::PlaneCount(format); ++p) {
      const imgconv::PlaneSize size = imgconv::PayloadOf(format, width, height, p);
      // A plane of pairs of odd width has no place for half a pair.
      const int64_t row = p > 0 && format >= 0x801 ? size.row_bytes / 2 * 2 : size.row_bytes;
      const int64_t bytes = (row + gap) * size.rows - gap;
      const int64_t whole = (bytes + page - 1) / page * page;
      auto* start = static_cast<uint8_t*>(
          mmap(nullptr, static_cast<size_t>(whole + page), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
      mprotect(start + whole, static_cast<size_t>(page), PROT_NONE);
      maps_[p] = {start, static_cast<size_t>(whole + page)};
      desc.plane[p] = start + whole - bytes;
      desc.pitch[p] = static_cast<int32_t>(row) + gap;
      for (int64_t i = 0; i < bytes; ++i) desc.plane[p][i] = static_cast<uint8_t>(i * 7 + p);
    }
  }
  ~EdgePicture() {
    for (const auto& [start, size] : maps_)
      if (start != nullptr) munmap(start, size);
  }
  // As a hardware buffer is that was locked for reading only.
  void Protect() const {
    for (const auto& [start, size] : maps_)
      if (start != nullptr) mprotect(start, size - static_cast<size_t>(sysconf(_SC_PAGESIZE)), PROT_READ);
  }
  ImageDesc desc{};

 private:
  std::pair<uint8_t*, size_t> maps_[4] = {};
};
