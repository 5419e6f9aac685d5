// Reads a buffer forward and never past its end; after a refusal everything reads as 0. Words are little-endian.
#pragma once

#include <cstdint>
#include <cstring>

class ByteReader {
 public:
  ByteReader(const uint8_t* at, int64_t size) : at_(at), end_(at + size) {}

  bool ok() const { return ok_; }
  int64_t left() const { return end_ - at_; }
  const uint8_t* Bytes(int64_t count) {
    if (!ok_ || count < 0 || count > left()) {
      ok_ = false;
      return nullptr;
    }
    const uint8_t* start = at_;
    at_ += count;
    return start;
  }
  uint32_t Word() {
    uint32_t word = 0;
    if (const uint8_t* from = Bytes(4)) std::memcpy(&word, from, 4);
    return word;
  }
  uint32_t Peek() const {
    uint32_t word = 0;
    if (ok_ && left() >= 4) std::memcpy(&word, at_, 4);
    return word;
  }

 private:
  const uint8_t *at_, *end_;
  bool ok_ = true;
};
