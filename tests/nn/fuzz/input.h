// A description and weights from anywhere. The input is a length, the words, the weights.
#pragma once

#include <algorithm>
#include <cstring>

#include "nn/model/description.h"
#include "nn/model/writer.h"

inline bool ReadFuzzed(const uint8_t* data, size_t size, nn::Dialect dialect, nn::Written* net) {
  uint32_t words = 0;
  if (size < 8) return false;
  std::memcpy(&words, data, 4);
  data += 4, size -= 4;
  words = static_cast<uint32_t>(std::min<size_t>(words, size / 4));
  if (words == 0) return false;
  net->words.resize(words);
  std::memcpy(net->words.data(), data, words * size_t{4});
  net->weights.assign(data + words * size_t{4}, data + size);
  if (net->weights.empty()) net->weights.push_back(0);  // no bytes at all would mean an unknown length
  nn::Description known = {};
  if (nn::ReadDescription(net->words.data(), words, dialect, &known, nullptr) != nn::ReadResult::kFine) return false;
  int64_t values = 0;  // large maps only take time
  for (int64_t i = 0; i < known.tensors.size() - 1; ++i)
    values += int64_t{known.tensors[i].c} * known.tensors[i].h * known.tensors[i].w;
  return values <= 100000;
}
