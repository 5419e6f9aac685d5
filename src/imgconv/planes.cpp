#include "imgconv/planes.h"

#include <algorithm>
#include <cstring>

#include "imgconv/colour.h"

namespace imgconv {
namespace {

// Rows are handled a piece at a time, so that what lies between source and destination stays in the first cache.
constexpr int64_t kPiece = 2048;

struct Scratch {
  uint8_t y[kPiece], u[kPiece], v[kPiece], pairs[kPiece];
};

// Chroma is null where none is wanted.
struct Room {
  uint8_t *y, *u, *v;
};

uint8_t* At(const ImageDesc& picture, int plane, int64_t row, int64_t byte) {
  return picture.plane[plane] + row * picture.pitch[plane] + byte;
}

// Where the samples of a piece may be put so that they need no further move; else the scratch.
Room RoomIn(const Layout& layout, const ImageDesc& picture, int64_t row, int64_t chroma_row, int64_t x,
            Scratch* scratch) {
  Room room = {scratch->y, scratch->u, scratch->v};
  if (layout.PixelBytes() == 1) room.y = At(picture, 0, row, x);
  if (layout.family == Family::kPlanar && layout.chroma_x == 1 && chroma_row >= 0) {
    room.u = At(picture, layout.VFirst() ? 2 : 1, chroma_row, x / 2);
    room.v = At(picture, layout.VFirst() ? 1 : 2, chroma_row, x / 2);
  }
  return room;
}

YuvRow Read(const Layout& layout, const ImageDesc& picture, int64_t row, int64_t chroma_row, int64_t x, int64_t pixels,
            const Room& room, Scratch* scratch) {
  const int64_t pairs = pixels / 2;
  const bool chroma = chroma_row >= 0;
  uint8_t *const first = layout.VFirst() ? room.v : room.u, *const second = layout.VFirst() ? room.u : room.v;
  const YuvRow moved = {room.y, room.u, room.v};
  const uint8_t* packed = At(picture, 0, row, x * layout.PixelBytes());
  switch (layout.family) {
    case Family::kPlanar: {
      if (!chroma) return {packed, nullptr, nullptr};
      const uint8_t* one = At(picture, 1, chroma_row, x >> layout.chroma_x);
      const uint8_t* two = At(picture, 2, chroma_row, x >> layout.chroma_x);
      if (layout.chroma_x == 1) return layout.VFirst() ? YuvRow{packed, two, one} : YuvRow{packed, one, two};
      SplitPairs(one, first, scratch->pairs, pairs);  // even columns only
      SplitPairs(two, second, scratch->pairs, pairs);
      return {packed, room.u, room.v};
    }
    case Family::kSemiPlanar:
      if (!chroma) return {packed, nullptr, nullptr};
      SplitPairs(At(picture, 1, chroma_row, x), first, second, pairs);
      return {packed, room.u, room.v};
    case Family::kPacked422:
      SplitPairs(packed, layout.ChromaFirst() ? scratch->pairs : room.y, layout.ChromaFirst() ? room.y : scratch->pairs,
                 pixels);
      if (chroma) SplitPairs(scratch->pairs, first, second, pairs);
      return moved;
    default:  // bytes Y, U, V
      for (int64_t i = 0; i < pixels; ++i) room.y[i] = packed[3 * i];
      for (int64_t i = 0; chroma && i < pairs; ++i) {
        room.u[i] = packed[6 * i + 1];
        room.v[i] = packed[6 * i + 2];
      }
      return moved;
  }
}

void Write(const Layout& layout, const ImageDesc& picture, int64_t row, int64_t chroma_row, int64_t x, int64_t pixels,
           const YuvRow& samples, Scratch* scratch) {
  const int64_t pairs = (pixels + 1) / 2;
  const uint8_t *first = layout.VFirst() ? samples.v : samples.u, *second = layout.VFirst() ? samples.u : samples.v;
  uint8_t* packed = At(picture, 0, row, x * layout.PixelBytes());
  const auto copy = [](uint8_t* to, const uint8_t* from, int64_t count) {
    if (to != from) std::memcpy(to, from, static_cast<size_t>(count));
  };
  if (layout.family == Family::kPacked422) {
    JoinPairs(first, second, scratch->pairs, pairs);
    JoinPairs(layout.ChromaFirst() ? scratch->pairs : samples.y, layout.ChromaFirst() ? samples.y : scratch->pairs,
              packed, pixels);
    return;
  }
  if (layout.family == Family::kPacked444) {
    for (int64_t i = 0; i < pixels; ++i) {
      packed[3 * i] = samples.y[i];
      packed[3 * i + 1] = samples.u[i / 2];
      packed[3 * i + 2] = samples.v[i / 2];
    }
    return;
  }
  copy(packed, samples.y, pixels);
  if (chroma_row < 0) return;
  if (layout.family == Family::kSemiPlanar) {
    JoinPairs(first, second, At(picture, 1, chroma_row, x), pairs);
  } else if (layout.chroma_x == 1) {
    copy(At(picture, 1, chroma_row, x / 2), first, pairs);
    copy(At(picture, 2, chroma_row, x / 2), second, pairs);
  } else {  // both columns of the pair get its sample
    JoinPairs(first, first, At(picture, 1, chroma_row, x), pairs);
    JoinPairs(second, second, At(picture, 2, chroma_row, x), pairs);
  }
}

// 0x608: chroma for every pixel. No caller is in a hurry for it.
void ToFullChroma(const ImageDesc& source, const ImageDesc& destination) {
  for (int64_t y = 0; y < destination.height; ++y)
    for (int64_t x = 0; x < destination.width; ++x) {
      const Rgb pixel = LoadPixel<Order::kRgb>(At(source, 0, y, 3 * x));
      *At(destination, 0, y, x) = static_cast<uint8_t>(FixedLuma(pixel));
      PixelToChroma<ToYuvForm::kFixed>(pixel, At(destination, 2, y, x), At(destination, 1, y, x));
    }
}

void RepackRows(const Pair& pair, const ImageDesc& source, const ImageDesc& destination) {
  const RepackRow repack =
      FindRepackRow(pixels::LayoutOfCaller(pair.from)->order, pixels::LayoutOfCaller(pair.to)->order);
  for (int64_t y = 0; y < destination.height; ++y)
    repack(At(source, 0, y, 0), At(destination, 0, y, 0), destination.width, 255);
}

// The pixels of a picture that a pair converts.
struct Extent {
  int64_t width, height;
};
Extent ExtentOf(const Pair& pair, const ImageDesc& destination) {
  return {pair.all_columns ? destination.width : destination.width & ~1,
          pair.row_pairs ? destination.height & ~1 : destination.height};
}

// Where luma row y finds its chroma.
int64_t ChromaRowFor(const Pair& pair, const Layout& from, const ImageDesc& destination, int64_t y) {
  if (from.chroma_y == 1) return std::min(y / 2, destination.height / int64_t{2} - 1);
  return pair.row_pairs ? y & ~int64_t{1} : y;
}

void RowsToRgb(const Pair& pair, const ImageDesc& source, const ImageDesc& destination, uint8_t alpha) {
  const Layout &from = *pixels::LayoutOfCaller(pair.from), &to = *pixels::LayoutOfCaller(pair.to);
  const auto to_rgb = FindToRgbRows(static_cast<ToRgbForm>(pair.form), to.order).convert;
  const Extent all = ExtentOf(pair, destination);
  Scratch scratch;
  const Room room = {scratch.y, scratch.u, scratch.v};
  for (int64_t y = 0; y < all.height; ++y) {
    const int64_t chroma_row = ChromaRowFor(pair, from, destination, y);
    for (int64_t x = 0; x < all.width; x += kPiece) {
      const int64_t pixels = std::min(kPiece, all.width - x);
      const YuvRow samples = Read(from, source, y, chroma_row, x, pixels, room, &scratch);
      to_rgb(samples, At(destination, 0, y, x * to.PixelBytes()), pixels, alpha);
    }
  }
}

// From RGB or another YUV format.
void RowsToYuv(const Pair& pair, const ImageDesc& source, const ImageDesc& destination) {
  const Layout &from = *pixels::LayoutOfCaller(pair.from), &to = *pixels::LayoutOfCaller(pair.to);
  const auto form = static_cast<ToYuvForm>(pair.form);
  const ToYuvRow to_yuv = pair.kind == Kind::kToYuv ? FindToYuvRow(form, from.order) : nullptr;
  const Extent all = ExtentOf(pair, destination);
  // A caller's 4:2:0 picture has height / 2 rows of chroma. Those made from RGB serve an odd last row, too.
  const int64_t chroma_rows = to_yuv != nullptr ? (all.height + 1) / 2 : destination.height / 2;
  const int64_t single = form == ToYuvForm::kFloat ? (all.width - 1) / 8 * 8 : 0;
  // Between formats with a luma plane of their own that plane goes in one piece.
  const bool has_luma = to_yuv == nullptr && from.PixelBytes() == 1 && to.PixelBytes() == 1;
  if (has_luma)
    CopyPlane(source.plane[0], source.pitch[0], destination.plane[0], destination.pitch[0], {all.width, all.height});
  Scratch scratch;
  for (int64_t y = 0; y < all.height; ++y) {
    int64_t write_row = to.chroma_y == 1 ? y / 2 : y;
    if (to.chroma_y == 1 && (y % 2 != 0 || write_row >= chroma_rows)) write_row = -1;  // no chroma on this row
    if (has_luma && write_row < 0) continue;
    const bool chroma = write_row >= 0;
    const int64_t read_row = chroma ? ChromaRowFor(pair, from, destination, y) : -1;
    for (int64_t x = 0; x < all.width; x += kPiece) {
      const int64_t pixels = std::min(kPiece, all.width - x);
      const Room room = RoomIn(to, destination, y, write_row, x, &scratch);
      YuvRow samples = {room.y, room.u, room.v};
      if (to_yuv != nullptr) {
        to_yuv(At(source, 0, y, x * from.PixelBytes()), room.y, chroma ? room.u : nullptr, chroma ? room.v : nullptr,
               pixels, std::clamp<int64_t>(single - x, 0, pixels));
      } else {
        samples = Read(from, source, y, read_row, x, pixels, room, &scratch);
        if (has_luma) samples.y = room.y;  // there already
      }
      Write(to, destination, y, write_row, x, pixels, samples, &scratch);
    }
  }
}

}  // namespace

int32_t ConvertRows(const Pair& pair, const ImageDesc& source, const ImageDesc& destination, uint8_t alpha) {
  if (pair.kind == Kind::kQuarter) return CVT_QuarterChroma(source, destination);
  if (pair.to == kFormatYvu444) {
    ToFullChroma(source, destination);
  } else if (pair.kind == Kind::kRepack) {
    RepackRows(pair, source, destination);
  } else if (pair.kind == Kind::kToRgb) {
    RowsToRgb(pair, source, destination, alpha);
  } else {
    RowsToYuv(pair, source, destination);
  }
  return 0;
}

}  // namespace imgconv
