#include "face/detector/input.h"

#include <algorithm>
#include <cstring>

#include "face/pixels.h"
#include "platform/saturate.h"

namespace {

using face::PixelKind;

constexpr int32_t kBlock = 256;  // columns that are read together

// Where the sample of row r and column c goes: start + r * row + c * column.
struct Way {
  int64_t start, row, column;
};

Way WayOf(int32_t transform, int64_t width, int64_t height) {
  switch (transform) {
    case 0:
      return {0, width, 1};
    case 1:
      return {0, 1, height};
    case 2:
      return {(height - 1) * width, -width, 1};
    case 3:
      return {(width - 1) * height, 1, -height};
    default:
      return {0, 0, 0};
  }
}

struct Range {
  int32_t first, end;
};

// The tensor's rows or columns whose samples lie in the picture.
Range InPicture(float start, float length, int32_t picture, int32_t count) {
  Range range{0, count};
  const auto n = static_cast<float>(count), limit = static_cast<float>(picture);
  if (start < 0) range.first = std::clamp(SaturatingTruncate<int32_t>(0.5f - start * n / length), 0, count);
  if (start + length >= limit)
    range.end = std::clamp(SaturatingTruncate<int32_t>((1 - (start + length - limit) / length) * n), 0, count);
  return range;
}

int32_t Source(float start, float step, int32_t i, int32_t limit) {
  return std::clamp(SaturatingTruncate<int32_t>(start + step * static_cast<float>(i)), 0, limit - 1);
}

// Blue, green and red of `count` pixels, from their Y, U and V.
void ToColour(int32_t (*v)[kBlock], int32_t count) {
  for (int32_t i = 0; i < count; ++i) {
    const int32_t y = v[0][i], cb = v[1][i] - 128, cr = v[2][i] - 128;
    v[0][i] = Byte(y + cb + ((198 * cb) >> 8));
    v[1][i] = Byte(y - ((88 * cb) >> 8) - ((183 * cr) >> 8));
    v[2][i] = Byte(y + cr + ((103 * cr) >> 8));
  }
}

void ToGrey(int32_t (*v)[kBlock], int32_t count) {
  for (int32_t i = 0; i < count; ++i)
    v[0][i] = static_cast<int32_t>(0.299f * static_cast<float>(v[2][i]) + 0.587f * static_cast<float>(v[1][i]) +
                                   0.114f * static_cast<float>(v[0][i]));
}

void Store(const int32_t* values, int32_t count, float* to, int64_t step) {
  if (step == 1) {
    for (int32_t i = 0; i < count; ++i) to[i] = static_cast<float>(values[i]);
  } else {
    for (int32_t i = 0; i < count; ++i) to[i * step] = static_cast<float>(values[i]);
  }
}

// A row's samples at the given byte offsets, as blue, green and red or as grey alone.
void ReadPixels(PixelKind kind, const pixels::Samples* part, int32_t y, int32_t parts, bool grey,
                const int32_t (*offset)[kBlock], int32_t count, int32_t (*value)[kBlock]) {
  for (int32_t p = 0; p < parts; ++p) {
    const uint8_t* row = part[p].row(y);
    if (kind == PixelKind::kGrey16) {
      for (int32_t i = 0; i < count; ++i) {
        uint16_t sample;
        std::memcpy(&sample, row + offset[p][i], sizeof sample);
        value[p][i] = sample;
      }
    } else {
      for (int32_t i = 0; i < count; ++i) value[p][i] = row[offset[p][i]];
    }
  }
  if (grey && parts == 3) ToGrey(value, count);
  if (!grey && kind == PixelKind::kYuv) ToColour(value, count);
}

// Brings the values of a rectangle from `least` to `most` to the full range; the middle where all are alike.
void Stretch(float* plane, const Way& way, Range columns, Range rows, int32_t least, int32_t most) {
  const auto low = static_cast<float>(least);
  const float scale = most != least ? 255.0f / static_cast<float>(most - least) : 0.0f;
  for (int32_t r = rows.first; r < rows.end; ++r) {
    float* row = plane + way.start + r * way.row;
    for (int32_t c = columns.first; c < columns.end; ++c) {
      float& value = row[c * way.column];
      value = most != least ? (value - low) * scale : 127.5f;
    }
  }
}

}  // namespace

Result FD_ConvertInput(const ImageDesc& picture, float* tensor, int32_t width, int32_t height, int32_t transform,
                       int32_t mode, float x0, float y0, float x1, float y1) {
  if (mode < 0 || mode > 2) return kFaceInvalidArgument;
  const int64_t plane = static_cast<int64_t>(width) * height;
  const int32_t planes = mode == 2 ? 1 : 3;
  std::fill_n(tensor, plane * planes, 0.0f);
  const pixels::View view = face::LookAt(picture);
  const PixelKind kind = face::KindOf(view);
  if (kind == PixelKind::kNone) return kFaceNoPixels;
  const auto part = view.Parts();

  const auto w = static_cast<float>(picture.width), h = static_cast<float>(picture.height);
  const float left = w * x0, top = h * y0, across = (x1 - x0) * w, down = (y1 - y0) * h;
  if (!(across > 0 && down > 0)) return kOk;
  const float step_x = across / static_cast<float>(width), step_y = down / static_cast<float>(height);
  const Range columns = InPicture(left, across, picture.width, width),
              rows = InPicture(top, down, picture.height, height);
  const Way way = WayOf(transform, width, height);

  const bool grey = mode == 2, stretched = grey || kind == PixelKind::kGrey16;
  const int32_t parts = kind == PixelKind::kBgr || (kind == PixelKind::kYuv && !grey) ? 3 : 1;
  int32_t least = 65535, most = 0;
  for (int32_t first = columns.first; first < columns.end; first += kBlock) {
    const int32_t count = std::min(kBlock, columns.end - first);
    int32_t offset[3][kBlock], value[3][kBlock];
    for (int32_t i = 0; i < count; ++i) {
      const int32_t x = Source(left, step_x, first + i, picture.width);
      for (int32_t p = 0; p < parts; ++p) offset[p][i] = part[p].column(x);
    }
    for (int32_t r = rows.first; r < rows.end; ++r) {
      ReadPixels(kind, part.data(), Source(top, step_y, r, picture.height), parts, grey, offset, count, value);
      for (int32_t i = 0; stretched && i < count; ++i)
        least = std::min(least, value[0][i]), most = std::max(most, value[0][i]);
      float* to = tensor + way.start + r * way.row + first * way.column;
      for (int32_t p = 0; p < planes; ++p)
        Store(value[parts == 1 ? 0 : mode == 1 ? 2 - p : p], count, to + p * plane, way.column);
    }
  }
  for (int32_t p = 0; p < planes && stretched && least <= most; ++p)
    Stretch(tensor + p * plane, way, columns, rows, least, most);
  return kOk;
}
