// What the system tells of this process's memory.
#pragma once

#include <cstdint>
#include <fstream>
#include <string>
#include <string_view>

// A line of an account in /proc/self, in KiB; -1 when nobody tells.
inline int64_t MemoryLine(std::string_view line, const char* account) {
  std::ifstream file(account);
  int64_t kib = 0;
  for (std::string word; file >> word;)
    if (word == line && file >> kib) return kib;
  return -1;
}
