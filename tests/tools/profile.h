// A colour profile as phones write it: a header, and a table with something in it.
#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

inline std::vector<uint8_t> Profile() {
  std::vector<uint8_t> profile(244);
  const auto write = [&](size_t at, const char* text) { std::memcpy(&profile[at], text, std::strlen(text)); };
  write(12, "mntrRGB XYZ "), write(36, "acsp"), write(132, "desc");
  profile[3] = 244, profile[131] = 1, profile[139] = 144, profile[143] = 100;
  for (size_t i = 144; i < 244; ++i) profile[i] = static_cast<uint8_t>(i * i);
  return profile;
}
