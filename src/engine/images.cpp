#include "engine/engine.h"

namespace {

struct FormatRow {
  uint32_t caller;
  uint32_t engine;
  uint32_t makeup;
  bool planar;
};

constexpr FormatRow kFormats[] = {
    {0x201, 14, 0x201, false}, {0x501, 2, 0x23, false}, {0x506, 1, 0x123, false},
    {0x601, 5, 0x423, true},   {0x603, 6, 0x523, true}, {0x604, 10, 0xB23, true},
    {0x801, 3, 0x223, true},   {0x802, 4, 0x323, true}, {0x803, 9, 0xA23, true},
};

const FormatRow* Find(uint32_t caller) {
  for (const FormatRow& row : kFormats)
    if (row.caller == caller) return &row;
  return nullptr;
}

}  // namespace

EngineImage Nimbrel_ConvertImage(const ImageDesc* image) {
  EngineImage out = {};
  out.width = image->width;
  out.height = image->height;
  const FormatRow* row = Find(image->format);
  if (row == nullptr) return out;
  out.format = row->engine;
  for (int i = 0; i < (row->planar ? 4 : 1); ++i) {
    out.pitch[i] = image->pitch[i];
    (row->planar ? out.plane[i] : out.buffer) = image->plane[i];
  }
  return out;
}

ImageDesc Nimbrel_ToMakeupImage(const ImageDesc* image) {
  ImageDesc out = *image;
  const FormatRow* row = Find(image->format);
  if (row != nullptr) out.format = row->makeup;
  return out;
}
