#include "data/embedded.h"

struct Row {
  const char* name;
  const uint8_t* begin;
  const uint8_t* end;
};
extern "C" {
#include "embedded_files.inc"
}

static EmbeddedBytes BytesOf(const Row& row) { return {row.begin, static_cast<size_t>(row.end - row.begin)}; }

EmbeddedBytes EmbeddedFile(std::string_view name) {
  for (const Row* row = kRows; row->name != nullptr; ++row)
    if (name == row->name) return BytesOf(*row);
  return {};
}

EmbeddedBytes EmbeddedFaceModel() { return BytesOf(kFaceModel); }
