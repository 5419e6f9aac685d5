// A sound network, drawn from the first two bytes of the input and damaged by the rest, four bytes a blow. Networks of
// bytes alone are refused at their first words.
#pragma once

#include <cstring>

#include "nn/model/description.h"
#include "nn/model/writer.h"

// False for a network that would only take time.
inline bool Damage(const uint8_t* data, size_t size, nn::Dialect dialect, nn::Written* net) {
  if (!net->error.empty() || net->words.empty() || net->weights.empty()) return false;
  for (; size >= 4; data += 4, size -= 4) {
    const size_t at = static_cast<size_t>(data[0] | data[1] << 8);
    float& word = net->words[at % net->words.size()];
    if (data[2] < 64)
      net->weights[at % net->weights.size()] = data[3];
    else if (data[2] < 250)
      word += static_cast<float>(static_cast<int8_t>(data[3]));
    else
      std::memcpy(&word, data, sizeof word);
  }
  nn::Description known = {};
  if (nn::ReadDescription(net->words.data(), static_cast<uint32_t>(net->words.size()), dialect, &known, nullptr) !=
      nn::ReadResult::kFine)
    return false;
  int64_t values = 0;
  for (int64_t i = 0; i < known.tensors.size() - 1; ++i)
    values += int64_t{known.tensors[i].c} * known.tensors[i].h * known.tensors[i].w;
  return values <= 100000;
}
