// The files below data/ that are compiled in: networks/*.proto and *.param, tables/*.bin, templates/*.bin.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

struct EmbeddedBytes {
  const uint8_t* data = nullptr;  // 64-byte aligned, lives as long as the library; null when there is no such file
  size_t size = 0;
  explicit operator bool() const { return data != nullptr; }
};

// `name` is the path below data/, for instance "networks/lt_main.proto".
EmbeddedBytes EmbeddedFile(std::string_view name);
// The 3D head, tables/face_model.bin. It stands apart, so that whoever fits no heads links without its 4 MB.
EmbeddedBytes EmbeddedFaceModel();
