// The weights that applications hand over, as the project ships them.
#pragma once

#include <cstdint>
#include <fstream>
#include <iterator>
#include <vector>

#include "source_dir.h"

// Empty when the file is missing.
inline std::vector<uint8_t> ReadModel() {
  std::ifstream file(BELVISTA_SOURCE_DIR "/data/model/portrait.param", std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
